import { execFile } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

const CACHE = fileURLToPath(new URL("../../../.cache/", import.meta.resolve("@sparticuz/chromium")));

/** A directory to put first on PATH: its `chromium` is a real engine that reaches nothing but this machine. */
export async function testEngine(): Promise<string> {
  if (process.platform !== "linux" || process.arch !== "x64") throw new Error("The tests' engine runs on x64 Linux");
  const directory = join(CACHE, `quillmoor-test-engine-${packageVersion()}`);
  if (!existsSync(directory)) await unpack(directory);
  return join(directory, "bin");
}

/** From now on, this process finds no other engine, and no display to open windows on. */
export async function useTestEngine(): Promise<void> {
  process.env.PATH = `${await testEngine()}:${process.env.PATH}`;
  delete process.env.DISPLAY;
  delete process.env.WAYLAND_DISPLAY;
}

function packageVersion(): string {
  const manifest = new URL("../package.json", import.meta.resolve("@sparticuz/chromium"));
  return (JSON.parse(readFileSync(manifest, "utf8")) as { version: string }).version;
}

/** Whole or not at all: tests that start together each unpack a copy, and the first one to be whole stays. */
async function unpack(directory: string): Promise<void> {
  mkdirSync(CACHE, { recursive: true });
  const fresh = mkdtempSync(`${directory}-`);
  try {
    const program = fileURLToPath(new URL("./unpack-test-engine.ts", import.meta.url));
    await promisify(execFile)(process.execPath, [program], { env: { ...process.env, TMPDIR: fresh } });
    writeFileSync(join(fresh, "fonts.conf"), FONTS);
    mkdirSync(join(fresh, "bin"));
    writeFileSync(join(fresh, "bin", "chromium"), START, { mode: 0o755 });
    renameSync(fresh, directory);
  } catch (error) {
    rmSync(fresh, { recursive: true, force: true });
    if (!existsSync(directory)) throw error;
  }
}

// Without fonts every text is 0 pixels wide, and nothing can be clicked.
const FONTS = `<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig><dir prefix="relative">fonts</dir></fontconfig>
`;

// The libraries are missing on a bare system. The rules keep every test on this machine.
const START = `#!/bin/sh
here=$(dirname "$(dirname "$(readlink -f "$0")")")
export LD_LIBRARY_PATH="$here/al2023/lib" FONTCONFIG_FILE="$here/fonts.conf"
exec "$here/chromium" --no-sandbox --disable-gpu --disable-software-rasterizer \\
  "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost, EXCLUDE *.localhost" "$@"
`;
