/// <reference lib="dom" />
// A page that writes down what it hears from the person, and tells its server.

/** What one document has told. */
export interface Heard {
  /** The name of its frame; the page itself has none. */
  frame: string;
  address: string;
  /** Since it has told the last time. */
  events: string[];
  /** How it looks afterwards. */
  state: string;
  /** Where its elements are, by their ids: left, top, width and height. */
  places: Record<string, [number, number, number, number]>;
  size: [width: number, height: number];
  /** Where the mouse was last, if it was there. */
  mouse: [number, number] | null;
}

/** `html`, in which PORT stands for the server's port. */
export function hearingPage(html: string, port: number): string {
  return `<!doctype html><meta charset="utf-8"><script>(${writeDown})()</script>${html.replaceAll("PORT", String(port))}`;
}

/** Runs in the page, alone: it can use nothing from outside of itself. */
function writeDown(): void {
  // Not "drag" and "dragover", which come again and again while something is held.
  const TYPES = `keydown keypress keyup beforeinput input change select selectstart compositionstart compositionupdate
    compositionend mousedown mouseup mousemove mouseover mouseout click dblclick auxclick contextmenu wheel
    pointerdown pointerup pointermove pointercancel pointerover pointerout gotpointercapture lostpointercapture
    dragstart dragenter dragleave drop dragend copy cut paste focus blur focusin focusout submit reset invalid
    toggle visibilitychange`;
  const KEYS = ["key", "code", "keyCode", "charCode", "location", "repeat", "isComposing"];
  const MOUSE = ["button", "buttons", "detail", "pointerType", "pressure"];
  const WHEEL = ["deltaX", "deltaY", "deltaMode", "wheelDelta"];
  const TEXT = ["inputType", "data"];
  const HELD = ["Control", "Shift", "Alt", "Meta", "AltGraph", "CapsLock"];

  const name = (target: unknown): string => {
    if (target === window) return "window";
    if (target === document) return "document";
    if (!(target instanceof Element)) return "";
    return target.id === "" ? target.localName : `#${target.id}`;
  };
  /** A long text is told by its ends. */
  const short = (text: string) => JSON.stringify(text.length > 100 ? `${text.slice(0, 50)}…${text.slice(-50)}` : text);
  const contents = (data: DataTransfer): string =>
    [...data.items]
      .map(({ kind, type }) => {
        const file = kind === "file" ? [...data.files].find((each) => each.type === type) : undefined;
        return `${kind} ${type} ${file === undefined ? short(data.getData(type)) : `${file.name} ${file.size}`}`;
      })
      .join(", ");

  const describe = (event: Event): string => {
    const words = [event.type, name(event.target)];
    const values = event as unknown as Record<string, unknown>;
    // The first move over an element tells the rest.
    if (!/^(mouse|pointer)(over|out)$/.test(event.type)) {
      for (const key of [...KEYS, ...MOUSE, ...WHEEL, ...TEXT])
        if (values[key]) words.push(`${key}=${JSON.stringify(values[key])}`);
      if (event instanceof KeyboardEvent || event instanceof MouseEvent) {
        words.push(...HELD.filter((key) => event.getModifierState(key)));
      }
      if (event instanceof MouseEvent) words.push(`at ${Math.round(event.offsetX)},${Math.round(event.offsetY)}`);
    }
    if (values.relatedTarget) words.push(`related=${name(values.relatedTarget)}`);
    const data = (values.clipboardData ?? values.dataTransfer) as DataTransfer | null | undefined;
    if (data) words.push(`{${contents(data)}}`);
    if (!event.isTrusted) words.push("BY A SCRIPT");
    return words.join(" ");
  };

  const places = () =>
    Object.fromEntries(
      [...document.querySelectorAll("[id]")].map((each) => {
        const { x, y, width, height } = each.getBoundingClientRect();
        const border = each instanceof HTMLIFrameElement ? each.clientLeft : 0;
        return [each.id, [x + border, y + border, width, height]];
      }),
    );
  const state = (): string => {
    const active = document.activeElement;
    const field = active instanceof HTMLInputElement || active instanceof HTMLTextAreaElement ? active : null;
    const values = [...document.querySelectorAll<HTMLInputElement>("input, textarea, select, [contenteditable]")].map(
      (each) =>
        `${name(each)}: ${short(each.isContentEditable ? each.innerHTML : each.value)}${each.checked ? " checked" : ""}`,
    );
    const scrolled = [document.documentElement, ...document.querySelectorAll("[id]")]
      .filter((each) => each.scrollLeft !== 0 || each.scrollTop !== 0)
      .map((each) => `${name(each)} scrolled ${Math.round(each.scrollLeft)},${Math.round(each.scrollTop)}`);
    return [
      `active ${name(active)}${field === null ? "" : ` ${field.selectionStart}-${field.selectionEnd}`}`,
      document.hasFocus() ? "focused" : "not focused",
      document.visibilityState,
      `selected ${short(String(getSelection()))}`,
      ...scrolled,
      ...values,
    ].join("\n");
  };

  let events: string[] = [];
  let mouse: Heard["mouse"] = null;
  let hasNews = false;
  let isTelling = false;
  const tell = async () => {
    hasNews = true;
    if (isTelling) return;
    isTelling = true;
    while (hasNews) {
      // After what the engine does by itself once everybody has heard the event.
      await new Promise((resolve) => setTimeout(resolve));
      hasNews = false;
      const frame = self === top ? "" : self.name;
      const [address, size] = [location.href, [innerWidth, innerHeight]];
      const body = JSON.stringify({ frame, address, events, state: state(), places: places(), size, mouse });
      events = [];
      await fetch("/heard", { method: "POST", body, keepalive: true });
    }
    isTelling = false;
  };
  const follow = ({ clientX, clientY }: MouseEvent) => {
    mouse = [clientX, clientY];
  };
  addEventListener("mousemove", follow, { capture: true });
  const note = (line: string) => {
    events.push(line);
    void tell();
    // What follows from it, as a glide, begins with one of the next frames: on a busy machine after any time.
    requestAnimationFrame(() => requestAnimationFrame(() => void tell()));
  };
  // For what a page wants to write down itself.
  Object.assign(globalThis, { note });
  const pressed = new Set<string>();
  const lastMoves = new Map<string, string>();
  const hear = (event: Event) => {
    if (event.type === "keydown") pressed.add((event as KeyboardEvent).code);
    if (event.target === window && /^(focus|blur)$/.test(event.type)) {
      pressed.clear();
      // As Tab leaves a page, this goes to and fro. Where it ends is in `state`.
      return void tell();
    }
    // A guest doesn't hear of a key that was pressed elsewhere: Enter in the address is none of the page's.
    if (event.type === "keyup" && !pressed.delete((event as KeyboardEvent).code)) return;
    const line = describe(event);
    // An engine moves a mouse that stands still whenever something below it may have changed.
    if (/^(mouse|pointer)move$/.test(event.type)) {
      if (lastMoves.get(event.type) === line) return;
      lastMoves.set(event.type, line);
    }
    note(line);
  };
  for (const type of TYPES.split(/\s+/)) addEventListener(type, hear, { capture: true });
  // These come when the engine has time, so that only what has changed is the same.
  for (const type of ["selectionchange", "scroll", "load"])
    addEventListener(type, () => void tell(), { capture: true });
  void tell();
  if (self !== top) return;
  // The answer comes once there is another page to show.
  void fetch("/next").then(async (answer) => location.replace(await answer.text()));
}
