// Many tests write small programs and run them.
import { accessSync, constants, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const directory = mkdtempSync(join(tmpdir(), "qm-"));
const program = join(directory, "program");
try {
  writeFileSync(program, "", { mode: 0o700 });
  // The mode above grants execution, so a refusal here comes from the place itself, such as a
  // Linux mount with noexec. The empty file is never run.
  accessSync(program, constants.X_OK);
} catch (error) {
  console.error(`No program may run from ${tmpdir()}: name another place in TMPDIR. (${(error as Error).message})`);
  process.exitCode = 1;
} finally {
  rmSync(directory, { recursive: true });
}
