import { spawnSync } from "node:child_process";

const isSuperUser = process.getuid?.() === 0;
const losesPowers = isSuperUser && spawnSync("setpriv", ["--version"]).status === 0;

/** False where a file's mode can keep a program out; else why a test of that is skipped. */
export const withoutModes =
  process.platform === "win32" || (isSuperUser && !losesPowers) ? "no file mode keeps anybody out here" : false;

/** The command that runs Node.js with these arguments, if possible without the super-user's powers over files. */
export function asOrdinaryUser(...args: string[]): [command: string, args: string[]] {
  if (!losesPowers) return [process.execPath, args];
  return ["setpriv", ["--bounding-set=-all", "--inh-caps=-all", process.execPath, ...args]];
}
