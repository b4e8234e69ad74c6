import { fileURLToPath } from "node:url";

/** The command that runs a program under file modes as people have it: they mean nothing to the super-user. */
export function asOrdinaryUser(program: URL, args: readonly string[]): readonly [string, readonly string[]] {
  const command = [fileURLToPath(program), ...args];
  if (process.getuid?.() !== 0) return [process.execPath, command];
  return ["setpriv", ["--bounding-set=-all", "--inh-caps=-all", process.execPath, ...command]];
}
