import type { PageSide } from "@quillmoor/desktop-runtime/contract/page-side";

/** What the product extension adds to the page's global `quillmoorDesktop`: in this build, nothing. */
export function createDesktopPreload(_desktop: PageSide): Record<string, unknown> {
  return {};
}
