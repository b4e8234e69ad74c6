import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** A new directory that is gone after the test. Its path is short enough for sockets in it. */
export function temporaryDirectory(test: { after(cleanUp: () => void): void }): string {
  const directory = mkdtempSync(join(tmpdir(), "qm-"));
  test.after(() => rmSync(directory, { recursive: true }));
  return directory;
}
