import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { fileURLToPath } from "node:url";
import type { BuildOptions } from "esbuild";

/** How a page script is bundled. Its names stay as they are: a page doesn't know what `keepNames` would call. */
export const PAGE_BUNDLE = {
  bundle: true,
  format: "iife",
  target: "chrome130",
  charset: "utf8",
} satisfies BuildOptions;

/**
 * The text of the page script `name` beside its caller: "<name>-page.js" in a built tree, among the sources
 * "<name>.page.ts", bundled on the spot. The caller says where it stands by its `import.meta.url`.
 */
export function pageScript(caller: string | URL, name: string): string {
  if (!new URL(caller).pathname.endsWith(".ts")) return readFileSync(new URL(`./${name}-page.js`, caller), "utf8");
  // A built program has no bundler, so nothing but this line may ask for it.
  const { buildSync, stop } = createRequire(import.meta.url)("esbuild") as typeof import("esbuild");
  const source = fileURLToPath(new URL(`./${name}.page.ts`, caller));
  const bundle = () => buildSync({ ...PAGE_BUNDLE, entryPoints: [source], write: false }).outputFiles[0]!.text;
  try {
    return bundle();
  } catch {
    // Ctrl+C in a terminal ends the bundler's process, also when the person then decides to go on.
    void stop();
    return bundle();
  }
}
