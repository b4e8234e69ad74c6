import { pageScript } from "@quillmoor/desktop-runtime/page-script";
import type { PageFunctions } from "./page-functions.page.ts";

export type PageFunction = keyof PageFunctions;

let script: string | undefined;

/** The text of a function that does `name` in a page, for `Runtime.callFunctionOn`. */
export function declaration(name: PageFunction): string {
  script ??= pageScript(import.meta.url, "page-functions");
  return `function (...args) { let pageFunctions; ${script}; return pageFunctions.${name}.apply(this, args); }`;
}
