// What the two worlds of a page say to each other: events on its window.
export const CALL_EVENT = "quillmoor:call";
export const DESKTOP_EVENT = "quillmoor:desktop";

/** The page waits for the answer to a request below this path; the desktop gives it, and no server sees it. */
export const ASK_PATH = "/__quillmoor_ask/";

/** A page wants to do what the desktop may forbid, and waits until the desktop has decided. */
export const PERMISSION_EVENT = "quillmoor:permission";
export const MAY_EVENT = "quillmoor:decided";

/** A page closes itself. The engine lets only some do that. */
export const CLOSING_EVENT = "quillmoor:closing";

/** A page says what is to be seen under the mouse during a drag. */
export const DRAG_IMAGE_EVENT = "quillmoor:drag-image";

/** A script of the page has copied something without a command, as "Copy" buttons do. The engine raises no event then. */
export const COPIED_EVENT = "quillmoor:copied";

/** Tells the page world whether it still listens. */
export const LISTENING_EVENT = "quillmoor:listening";
