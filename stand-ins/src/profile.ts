import { existsSync, mkdirSync, readdirSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { cannotOpen } from "./plain-failure.ts";

/** Where the desktop of a profile has its daemon keep the server. */
const SERVER = "human-account";

/** The server directory of the profile that somebody has named by hand. Makes both if they aren't there. */
export function serverOfProfile(profile: string): string {
  const server = join(profile, SERVER);
  try {
    const names = existsSync(profile) ? readdirSync(profile) : [];
    if (names.includes(SERVER)) {
      // The server would fail later, and say less.
      readdirSync(server);
      const { uid } = statSync(server);
      if (uid !== (process.getuid?.() ?? uid)) throw new Error("it belongs to another user");
      return server;
    }
    if (names.includes(SERVER_DATABASE)) {
      // Made before there was a desktop: the server stays where it is.
      symlinkSync(".", server);
    } else {
      // A profile closes its directory to everybody else, which must not happen to one that was named by mistake.
      if (names.length > 0) throw Object.assign(new Error("Not a profile"), { code: "ENOTEMPTY" });
      mkdirSync(server, { recursive: true, mode: 0o700 });
    }
    return server;
  } catch (error) {
    throw cannotOpen((error as NodeJS.ErrnoException).path ?? profile, error);
  }
}
