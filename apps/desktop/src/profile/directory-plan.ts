import { join, resolve } from "node:path";
import { sha256Hex, utf8ByteLength } from "@quillmoor/encoding/digests";
import type { DesktopProductIdentity } from "../product/identity.ts";

/** Where one desktop and its daemon keep everything. Two profiles never share a daemon. */
export interface DesktopDirectoryPlan {
  readonly platform: NodeJS.Platform;
  /** The profile: every other path but the product home follows from it. */
  readonly userDataDirectory: string;
  readonly runtimeDirectory: string;
  readonly zivDataDirectory: string;
  readonly codexDataDirectory: string;
  readonly daemonEndpoint: string;
  readonly daemonTokenPath: string;
  /** Where an older release kept the profile, if it may be moved from there. */
  readonly legacyUserDataDirectory: string | null;
  readonly legacyDaemonName: string | null;
  readonly productHomeDirectory: string;
  readonly migrationAllowed: boolean;
}

interface DirectoryPlanInput {
  readonly appDataDirectory: string;
  readonly homeDirectory: string;
  readonly product: DesktopProductIdentity;
  readonly requestedUserDataDirectory?: string | undefined;
  readonly requestedProductHomeDirectory?: string | undefined;
  readonly platform?: NodeJS.Platform;
}

/** The longest path that every Unix takes for a socket, with room to spare. */
export const UNIX_SOCKET_MAX_UTF8_BYTES = 100;

const DAEMON_NAME = "quillmoor-daemon";

export function resolveDesktopDirectoryPlan(input: DirectoryPlanInput): DesktopDirectoryPlan {
  const { appDataDirectory, homeDirectory, product, platform = process.platform } = input;
  const requested = absolute(input.requestedUserDataDirectory);
  const legacyName = requested === null ? product.legacyProfileDirectoryNames[0] : undefined;
  return Object.freeze({
    platform,
    ...profilePaths(requested ?? join(appDataDirectory, product.profileDirectoryName), platform),
    legacyUserDataDirectory: legacyName === undefined ? null : join(appDataDirectory, legacyName),
    legacyDaemonName: legacyName === undefined ? null : (product.legacyDaemonName ?? DAEMON_NAME),
    productHomeDirectory: absolute(input.requestedProductHomeDirectory) ?? join(homeDirectory, ".quillmoor"),
    migrationAllowed: requested === null,
  });
}

/** The same plan in another profile, which is taken as it is. */
export function withUserDataDirectory(plan: DesktopDirectoryPlan, userDataDirectory: string): DesktopDirectoryPlan {
  return Object.freeze({ ...plan, ...profilePaths(userDataDirectory, plan.platform), migrationAllowed: false });
}

/** The socket or pipe of a profile for one purpose. */
export function endpointFor(userDataDirectory: string, platform: NodeJS.Platform, prefix = DAEMON_NAME): string {
  if (platform === "win32") return `\\\\.\\pipe\\${prefix}-${sha256Hex(userDataDirectory).slice(0, 24)}`;
  const inProfile = join(userDataDirectory, `${prefix}.sock`);
  if (utf8ByteLength(inProfile) <= UNIX_SOCKET_MAX_UTF8_BYTES) return inProfile;
  // Fixed under "/tmp": every launch must find it, whatever temporary directory its environment names.
  return `/tmp/qm-${process.getuid?.()}-${sha256Hex(`${prefix}:${userDataDirectory}`).slice(0, 16)}/d.sock`;
}

function profilePaths(userDataDirectory: string, platform: NodeJS.Platform) {
  return {
    userDataDirectory,
    runtimeDirectory: join(userDataDirectory, "runtime"),
    zivDataDirectory: join(userDataDirectory, "ziv"),
    codexDataDirectory: join(userDataDirectory, "codex"),
    daemonEndpoint: endpointFor(userDataDirectory, platform),
    daemonTokenPath: join(userDataDirectory, `${DAEMON_NAME}.token`),
  };
}

function absolute(path = ""): string | null {
  return path.trim() === "" ? null : resolve(path.trim());
}
