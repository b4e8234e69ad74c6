import { constants } from "node:fs";
import { access, stat } from "node:fs/promises";
import { delimiter, isAbsolute, join, normalize } from "node:path";

/** Which Codex the daemon gets, and where it was found. */
export interface CodexLaunch {
  readonly executable: string;
  readonly source: "explicit" | "builtin" | "user-installed" | "unresolved";
}

interface CodexSearch {
  /** What the user names. It is taken untested. */
  readonly explicit?: string | undefined;
  /** The one that the application brings along. */
  readonly bundled?: string | undefined;
  readonly platform?: NodeJS.Platform;
  readonly path?: string | undefined;
  readonly homeDirectory: string;
  readonly isExecutable?: (path: string) => Promise<boolean>;
}

export async function resolveCodexLaunch(search: CodexSearch): Promise<CodexLaunch> {
  const { platform = process.platform, isExecutable = isExecutableFile } = search;
  const explicit = search.explicit?.trim();
  if (explicit) return { executable: isAbsolute(explicit) ? normalize(explicit) : explicit, source: "explicit" };
  if (search.bundled && (await isExecutable(search.bundled))) return { executable: search.bundled, source: "builtin" };
  const name = platform === "win32" ? "codex.exe" : "codex";
  const directories = (search.path ?? "").split(delimiter).filter((directory) => directory !== "");
  for (const candidate of [
    ...directories.map((directory) => join(directory, name)),
    join(search.homeDirectory, ".local", "bin", name),
    "/opt/homebrew/bin/codex",
    "/usr/local/bin/codex",
  ]) {
    if (await isExecutable(candidate)) return { executable: candidate, source: "user-installed" };
  }
  return { executable: name, source: "unresolved" };
}

/** The daemon's options for it. A packaged application says so when it has to do without its own. */
export function codexLaunchOptions({ executable, source }: CodexLaunch, packaged: boolean) {
  if (packaged && source !== "builtin" && source !== "explicit") {
    console.warn(`[quillmoor codex] The bundled Codex is unavailable; starting a ${source} Codex instead`);
  }
  return { codexExecutable: executable, codexExecutableSource: source };
}

/** A directory may be "executed" too, so that alone says little. */
async function isExecutableFile(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK);
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}
