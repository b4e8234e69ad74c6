/// <reference lib="dom" />
// What a guest's page needs in its own world. Runs before the page's code.
import { CLOSING_EVENT, COPIED_EVENT, DRAG_IMAGE_EVENT } from "../page-world/page-events.ts";

const { setDragImage } = DataTransfer.prototype;

/** Tells the page world what the page wants to be seen under the mouse. */
DataTransfer.prototype.setDragImage = function (image, x, y) {
  setDragImage.call(this, image, x, y);
  // No other event brings an element to the page world.
  dispatchEvent(new MouseEvent(DRAG_IMAGE_EVENT, { relatedTarget: image, clientX: x, clientY: y }));
};

// Absent from pages that came over an insecure line.
if (typeof Clipboard !== "undefined") {
  const { write, writeText } = Clipboard.prototype;
  const copy = async (action: () => Promise<void>) => {
    await action();
    dispatchEvent(new Event(COPIED_EVENT));
  };
  Clipboard.prototype.write = function (data) {
    return copy(() => write.call(this, data));
  };
  Clipboard.prototype.writeText = function (data) {
    return copy(() => writeText.call(this, data));
  };
}

if (typeof CredentialsContainer !== "undefined") {
  const { get, create } = CredentialsContainer.prototype;
  CredentialsContainer.prototype.get = function (options) {
    return get.call(this, withoutWaiting(options));
  };
  CredentialsContainer.prototype.create = function (options) {
    return create.call(this, withoutWaiting(options));
  };
}

/** The engine has no passkeys here, and yet waits for one until the page's time is over. */
function withoutWaiting<Options extends { publicKey?: object }>(options?: Options): Options | undefined {
  return options?.publicKey ? { ...options, publicKey: { ...options.publicKey, timeout: 1 } } : options;
}

const { close } = window;

window.close = () => {
  dispatchEvent(new Event(CLOSING_EVENT));
  close.call(window);
};

/** The command by which a page glides under the wheel leaves these out. Some editors scroll by nothing else. */
const wheelDeltas: Record<string, (event: WheelEvent) => number> = {
  wheelDelta: ({ deltaX, deltaY }) => deltaY || deltaX,
  wheelDeltaX: ({ deltaX }) => deltaX,
  wheelDeltaY: ({ deltaY }) => deltaY,
};
for (const [name, delta] of Object.entries(wheelDeltas)) {
  Object.defineProperty(WheelEvent.prototype, name, {
    get(this: WheelEvent) {
      return Math.round(0 - delta(this));
    },
  });
}

/** No command tells the engine of Caps Lock. Its own key and each letter do. */
let isCapsLocked = false;
const hearCapsLock = ({ type, key, shiftKey }: KeyboardEvent) => {
  const isUpper = key === key.toUpperCase();
  if (key.length === 1 && isUpper !== (key === key.toLowerCase())) isCapsLocked = isUpper !== shiftKey;
  // On Linux, also when that ends it.
  else if (key === "CapsLock" && type === "keyup") isCapsLocked = true;
};
for (const type of ["keydown", "keyup"] as const) addEventListener(type, hearCapsLock, { capture: true });
for (const { prototype } of [KeyboardEvent, MouseEvent]) {
  const { getModifierState } = prototype;
  prototype.getModifierState = function (name) {
    return name === "CapsLock" ? isCapsLocked : getModifierState.call(this, name);
  };
}
