/// <reference lib="dom" />
// Runs in the workbench page before the page's own code, and gives it its way to the desktop.
import type { PageSide } from "@quillmoor/desktop-runtime/contract/page-side";
import { createDesktopPreload } from "../product/desktop-preload.ts";
import { composeDesktopBridge, createDesktopBridge, type DesktopFacts, forwardPorts } from "./desktop-bridge.ts";

declare const desktop: PageSide;
declare const desktopFacts: DesktopFacts;

const value = composeDesktopBridge(createDesktopBridge(desktop, desktopFacts), createDesktopPreload(desktop));
Object.defineProperty(globalThis, "quillmoorDesktop", { value, enumerable: true });
forwardPorts(desktop, window);
