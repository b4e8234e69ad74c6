import { spawn } from "node:child_process";
import { once } from "node:events";
import { resolve } from "node:path";
import { text } from "node:stream/consumers";
import { utf8Environment } from "./utf8-environment.ts";

/** How long `xdg-open` may take to fail. Some openers stay for as long as what they have opened. */
const OPENING_MS = 3000;

interface Ended {
  code: number | null;
  output: string;
  errors: string;
}

/** Whether there is a screen that a program can open a window on. */
export function hasDisplay(): boolean {
  return Boolean(process.env.WAYLAND_DISPLAY || process.env.DISPLAY);
}

/** Done when the person has closed it. Standard error has the text in any case. */
export async function showError(title: string, message: string): Promise<void> {
  console.error(`${title}\n${message}`);
  if (!hasDisplay()) return;
  await runFirst([
    ["zenity", "--error", "--no-markup", `--title=${title}`, `--text=${message}`],
    ["kdialog", "--title", title, "--error", message],
  ]);
}

export async function pickDirectory(title: string): Promise<string | null> {
  if (!hasDisplay()) throw new Error("Choosing a folder needs a display");
  const picked = await runFirst([
    ["zenity", "--file-selection", "--directory", `--title=${title}`],
    ["kdialog", "--title", title, "--getexistingdirectory"],
  ]);
  if (picked === null) throw new Error("Choosing a folder needs one of the programs zenity and kdialog");
  // Both end with 1 when the person cancels.
  if (picked.code === 1) return null;
  if (picked.code !== 0) throw new Error(`The folder dialog has failed: ${reason(picked)}`);
  return picked.output.replace(/\n$/, "");
}

export async function openUrl(url: string): Promise<void> {
  // As an address it begins with its scheme, and never reads as an option.
  await open(new URL(url).href);
}

/** "", or what went wrong. */
export async function openFile(path: string): Promise<string> {
  try {
    await open(resolve(path));
    return "";
  } catch (error) {
    return (error as Error).message;
  }
}

export async function registerScheme(scheme: string): Promise<boolean> {
  const ended = await run("xdg-mime", ["default", "quillmoor.desktop", `x-scheme-handler/${scheme}`]);
  return ended?.code === 0;
}

async function open(target: string): Promise<void> {
  const opener = spawn("xdg-open", [target], { detached: true, stdio: "ignore" });
  opener.unref();
  const deadline = AbortSignal.timeout(OPENING_MS);
  try {
    const [code] = await once(opener, "exit", { signal: deadline });
    if (code !== 0) throw new Error(`xdg-open has failed with code ${code}`);
  } catch (error) {
    if (isMissing(error)) throw new Error("The program xdg-open isn't installed");
    if (!deadline.aborted) throw error;
  }
}

/** What the first of the programs that is installed said; null when none is. */
async function runFirst(programs: [string, ...string[]][]): Promise<Ended | null> {
  for (const [program, ...args] of programs) {
    const ended = await run(program, args);
    if (ended !== null) return ended;
  }
  return null;
}

/** Null when the program isn't installed. */
async function run(program: string, args: string[]): Promise<Ended | null> {
  const child = spawn(program, args, { env: utf8Environment(), stdio: ["ignore", "pipe", "pipe"] });
  // Else a dialog would stay on the screen, and whatever is chosen there be lost.
  const end = () => child.kill();
  process.once("exit", end);
  try {
    const [[code], output, errors] = await Promise.all([once(child, "close"), text(child.stdout), text(child.stderr)]);
    return { code, output, errors };
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  } finally {
    process.off("exit", end);
  }
}

/** A program is also refused when it is in no directory of PATH, but one of these can't be looked into. */
function isMissing(error: unknown): boolean {
  return ["ENOENT", "EACCES"].includes((error as NodeJS.ErrnoException).code!);
}

function reason({ code, errors }: Ended): string {
  return errors.trim() || `code ${code}`;
}
