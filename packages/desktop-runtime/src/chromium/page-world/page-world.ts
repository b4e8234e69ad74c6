import { pageScript } from "../../page-script.ts";
import type { PageWorldOptions } from "./page-world.page.ts";

let script: string | undefined;

/** The page world's program, which the engine runs in each new document. */
export function pageWorldSource(options: PageWorldOptions): string {
  script ??= pageScript(import.meta.url, "page-world");
  return `const quillmoorPageWorld = ${JSON.stringify(options)};\n${script}`;
}
