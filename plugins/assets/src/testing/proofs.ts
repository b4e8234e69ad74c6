import type { SharedPermit } from "@quillmoor/access-control/identity/permissions/shared-permit";
import type { WorkspaceAdmission } from "@quillmoor/access-control/identity/permissions/workspace-admission";
import type { AssetAccess } from "../asset-access.ts";

/** Longer than any test takes, however busy the machine is. */
const AN_HOUR = 3_600_000;

export function permit(value = 1): SharedPermit {
  return new Int32Array(new SharedArrayBuffer(4)).fill(value);
}

/** What a caller forms for an account that it has let in. */
export function accessTo(scope: string, rights: Partial<AssetAccess> = {}): AssetAccess {
  return {
    scope,
    allowCustomEndpoints: false,
    canManagePlatform: false,
    expiresAt: Date.now() + AN_HOUR,
    permit: permit(),
    ...rights,
  };
}

/** What a caller forms for a person whom the server's database knows. */
export function admissionOf(actorId: string, claim: Partial<WorkspaceAdmission> = {}): WorkspaceAdmission {
  return {
    actorId,
    generation: 1,
    membershipRevision: 0,
    expiresAt: Date.now() + AN_HOUR,
    resourcePermit: permit(),
    requestPermit: permit(),
    ...claim,
  };
}
