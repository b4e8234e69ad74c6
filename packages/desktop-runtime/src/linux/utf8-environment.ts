import { spawnSync } from "node:child_process";

/**
 * The environment of a program that gets paths or texts from us. Without a locale in UTF-8, which may be unset or missing
 * here, an "ü" makes Chromium's storage crash again and again, and zenity show nothing. A person's own locale stays: what
 * the accent keys make goes by it too.
 */
export function utf8Environment(): NodeJS.ProcessEnv {
  const { stdout } = spawnSync("locale", ["charmap"], { encoding: "utf8" });
  // A system without the program knows nothing but UTF-8.
  if (!stdout || stdout.trim() === "UTF-8") return process.env;
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env;
  const language = LANGUAGE || LC_ALL || LC_MESSAGES || LANG;
  return { ...process.env, ...(language && { LANGUAGE: language }), LC_ALL: "C.UTF-8" };
}
