/*
 * Puts the platform and the runtime's version as JSON into a constant ahead of the page script, so
 * that the code after it can read them directly.
 */
import { pageScript } from "@quillmoor/desktop-runtime/page-script";
import type { DesktopState } from "../desktop-state.ts";
import type { DesktopFacts } from "./desktop-bridge.ts";

/** The script that gives the workbench page its global `quillmoorDesktop`. */
export function desktopBridgeScript({ platform, runtime }: Pick<DesktopState, "platform" | "runtime">): string {
  const facts: DesktopFacts = { platform, version: runtime.version };
  return `const desktopFacts = ${JSON.stringify(facts)};\n${pageScript(import.meta.url, "desktop-bridge")}`;
}
