import type { Protocol } from "devtools-protocol";
import type { Point, Rect, Size } from "../../contract/geometry.ts";

type Screen = Pick<
  Protocol.Emulation.ScreenInfo,
  "availLeft" | "availTop" | "availWidth" | "availHeight" | "isPrimary"
>;

/** A window's bounds are those of its page. The title bar stands above, and nothing tells how high it is. */
const TITLE_BAR = 40;
const LOWEST_TITLE_BAR = 16;

/**
 * Where a new window opens, so that its title bar is on the screen. Without a place it is centred. One without room for any
 * title bar was fitted into this screen by somebody who thinks of the page alone.
 */
export function placeBelowTitleBar(wanted: Size & Partial<Point>, screens: readonly Screen[]): Rect {
  const { x, y, width } = wanted;
  const isPlaced = x !== undefined && y !== undefined;
  const screen = isPlaced
    ? screens.find((each) => isAtTop(each, x, y))
    : (screens.find(({ isPrimary }) => isPrimary) ?? screens[0]);
  if (screen === undefined) return { x: 0, y: 0, ...wanted };
  const { availLeft, availWidth, availHeight } = screen;
  const top = screen.availTop + TITLE_BAR;
  const room = availHeight - TITLE_BAR;
  const height = Math.min(wanted.height, room);
  if (isPlaced) return { x, y: top, width, height };
  return { x: availLeft + middle(availWidth, width), y: top + middle(room, height), width, height };
}

function isAtTop({ availLeft, availTop, availWidth }: Screen, x: number, y: number): boolean {
  return y >= availTop && y < availTop + LOWEST_TITLE_BAR && x >= availLeft && x < availLeft + availWidth;
}

function middle(room: number, length: number): number {
  return Math.max(0, Math.round((room - length) / 2));
}
