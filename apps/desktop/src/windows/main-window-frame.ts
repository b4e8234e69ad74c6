import type { Point, Rect, Size } from "@quillmoor/desktop-runtime/contract/geometry";
import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { workbenchWindowMetrics } from "@quillmoor/workbench-runtime/window-metrics";
import type { PrivateStorage } from "../storage/private-storage.ts";

const MAIN_WINDOW_FRAME_STORAGE_KEY = "main-window-frame";
const SAVE_DEBOUNCE_MS = 400;
/** After the first load the system and the program itself may still move the window, and that is told up to 0.5 s late. */
const SETTLING_MS = 1000;
/** So long may the system take to maximise a window. */
const MAXIMIZING_PATIENCE_MS = 10_000;
/** How much of a window must lie on a display for a person to get hold of it. */
const MIN_REACHABLE_WIDTH = 120;
const MIN_REACHABLE_HEIGHT = 80;

const { defaultWidth, defaultHeight, minimumWidth, minimumHeight } = workbenchWindowMetrics;

const DEFAULT_FRAME: MainWindowFrame = { width: defaultWidth, height: defaultHeight, maximized: false };
const ENDLESS: Rect = { x: 0, y: 0, width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY };

/** Where the main window stands when it is neither maximised nor minimised. It has both coordinates or none. */
export interface MainWindowFrame extends Size, Partial<Point> {
  readonly maximized: boolean;
}

export interface WindowPlacement extends MainWindowFrame {
  /** The frame's display isn't there at the moment. */
  readonly usedDisplayFallback: boolean;
}

/** The last frame of the main window; null without one that makes sense. */
export function readStoredMainWindowFrame(storage: PrivateStorage): MainWindowFrame | null {
  try {
    const stored: unknown = JSON.parse(storage.read(MAIN_WINDOW_FRAME_STORAGE_KEY) ?? "null");
    return isRecord(stored) ? makeFrame(stored, stored.maximized === true) : null;
  } catch {
    // A window in its default place serves better than none.
    return null;
  }
}

/** The primary display's first; none when the system doesn't tell. */
export async function collectDisplayWorkAreas(runtime: DesktopRuntime, partition?: Partition): Promise<Rect[]> {
  try {
    return await runtime.workAreas(partition);
  } catch {
    return [];
  }
}

/** Where the main window opens, on the displays that are there now. */
export function resolveInitialWindowPlacement(
  stored: MainWindowFrame | null,
  workAreas: readonly Rect[],
): WindowPlacement {
  const { x, y, width, height, maximized } = stored ?? DEFAULT_FRAME;
  const at = x !== undefined && y !== undefined ? { x, y } : null;
  const display = at && displayOf({ ...at, width, height }, workAreas);
  const area = display ?? workAreas[0] ?? ENDLESS;
  const size = {
    width: clamp(width, minimumWidth, area.width),
    height: clamp(height, minimumHeight, area.height),
  };
  if (!at || !display) return { ...size, maximized, usedDisplayFallback: at !== null && workAreas.length > 0 };
  return {
    x: clamp(at.x, area.x, area.x + area.width - size.width),
    y: clamp(at.y, area.y, area.y + area.height - size.height),
    ...size,
    maximized,
    usedDisplayFallback: false,
  };
}

/** The bounds with which a window is created; without a place the system centres it. */
export function windowConstructorBounds({ x, y, width, height }: WindowPlacement): Size & Partial<Point> {
  return x !== undefined && y !== undefined ? { x, y, width, height } : { width, height };
}

/** Keeps the window's frame in the storage as long as it is bound. */
export interface MainWindowFrameBinding {
  /** To be called when the first load has ended: only what happens a moment later is the person's doing. */
  settled(): void;
  /** Writes a change that still waits. */
  flush(): void;
  dispose(): void;
}

/**
 * With `preserveUntilUserChange` the stored frame stays until the person changes the window's: its display may only be
 * unplugged. Until the window is as `maximized` wants it, the system is still at work.
 */
export function bindMainWindowFramePersistence(
  window: AppWindow,
  storage: PrivateStorage,
  { preserveUntilUserChange, maximized }: { preserveUntilUserChange: boolean; maximized: boolean },
): MainWindowFrameBinding {
  let locked = preserveUntilUserChange;
  let settled = false;
  // Frames, as they are stored.
  let current: string | null = null;
  let baseline: string | null = null;
  let written: string | null = null;
  let refusalLogged = false;
  let settling: NodeJS.Timeout | undefined;
  let saving: NodeJS.Timeout | undefined;

  const capture = () => {
    // A window that is hidden, minimised or full screen keeps the frame that it had before.
    if (!window.destroyed && window.visible && !window.minimized && !window.fullScreen) {
      const frame = makeFrame(window.normalBounds(), window.maximized);
      if (frame) current = JSON.stringify(frame);
    }
    if (locked && settled) {
      baseline ??= current;
      locked = current === baseline;
    }
  };
  const save = () => {
    clearTimeout(saving);
    if (locked || current === null || current === written) return;
    try {
      storage.write(MAIN_WINDOW_FRAME_STORAGE_KEY, current);
      written = current;
    } catch (error) {
      // A storage that refuses one change refuses all that follow.
      if (!refusalLogged) console.warn("[quillmoor window] Failed to record main window frame:", error);
      refusalLogged = true;
    }
  };
  const flush = () => {
    capture();
    save();
  };
  const settle = () => {
    clearTimeout(settling);
    const patience = window.maximized === maximized ? SETTLING_MS : MAXIMIZING_PATIENCE_MS;
    settling = setTimeout(() => {
      settled = true;
      capture();
    }, patience);
  };
  const offs = [
    window.on("boundsChange", () => {
      capture();
      clearTimeout(saving);
      saving = setTimeout(save, SAVE_DEBOUNCE_MS);
    }),
    window.on("maximizedChange", () => {
      if (settling !== undefined && !settled && window.maximized === maximized) settle();
      flush();
    }),
    window.on("closeRequest", () => {
      flush();
      return false;
    }),
  ];

  return {
    settled: settle,
    flush,
    dispose: () => {
      clearTimeout(settling);
      clearTimeout(saving);
      for (const off of offs) off();
    },
  };
}

/** Null for a size that no window has. */
function makeFrame(bounds: { readonly [Member in keyof Rect]?: unknown }, maximized: boolean): MainWindowFrame | null {
  const [x, y, width, height] = [bounds.x, bounds.y, bounds.width, bounds.height].map((value) =>
    Number.isFinite(value) ? Math.round(value as number) : undefined,
  );
  if (!width || !height || width < 0 || height < 0) return null;
  return {
    ...(x !== undefined && y !== undefined && { x, y }),
    width: Math.max(minimumWidth, width),
    height: Math.max(minimumHeight, height),
    maximized,
  };
}

/** The display on which a person can reach the most of a window. */
function displayOf(frame: Rect, workAreas: readonly Rect[]): Rect | null {
  let display: Rect | null = null;
  let largest = 0;
  for (const area of workAreas) {
    const width = overlap(frame.x, frame.width, area.x, area.width);
    const height = overlap(frame.y, frame.height, area.y, area.height);
    if (width < MIN_REACHABLE_WIDTH || height < MIN_REACHABLE_HEIGHT || width * height <= largest) continue;
    display = area;
    largest = width * height;
  }
  return display;
}

function overlap(start: number, length: number, otherStart: number, otherLength: number): number {
  return Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart);
}

/** In an empty range the lower bound wins. */
function clamp(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(value, high));
}
