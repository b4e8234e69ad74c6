import { isLivePermit, type SharedPermit } from "@quillmoor/access-control/identity/permissions/shared-permit";
import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { answering, forbidden, settingsFailure } from "./public-failures.ts";
import { PLATFORM_ASSET_SCOPE } from "./vault/platform-asset-scope.ts";

/** A caller's proof that it may use the settings of one account, until it expires or its permit is withdrawn. */
export interface AssetAccess {
  /** The account in the vault. */
  readonly scope: string;
  readonly allowCustomEndpoints: boolean;
  readonly canManagePlatform: boolean;
  readonly expiresAt: number;
  readonly permit: SharedPermit;
}

export function isAssetAccess(value: unknown): value is AssetAccess {
  return (
    isRecord(value) &&
    isText(value.scope, { max: 256, controls: "no C0 or DEL" }) &&
    value.scope !== PLATFORM_ASSET_SCOPE &&
    typeof value.allowCustomEndpoints === "boolean" &&
    typeof value.canManagePlatform === "boolean" &&
    isWholeNumber(value.expiresAt) &&
    value.expiresAt > Date.now() &&
    isLivePermit(value.permit)
  );
}

/** A call whose caller may use an account's settings. `assertCurrent` raises as soon as that no longer holds. */
export interface AccountCall {
  readonly access: AssetAccess;
  readonly assertCurrent: () => void;
}

/** A method of the worker that runs only with an access. */
export function withAccess<Args extends unknown[], Result>(
  action: (call: AccountCall, ...args: Args) => Result,
): (access: AssetAccess, ...args: Args) => Result {
  return answering(settingsFailure, (access: AssetAccess, ...args: Args) => {
    const assertCurrent = () => {
      if (!isAssetAccess(access)) throw forbidden();
    };
    assertCurrent();
    return action({ access, assertCurrent }, ...args);
  });
}
