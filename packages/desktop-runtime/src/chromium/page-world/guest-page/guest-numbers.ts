/// <reference lib="dom" />

/** The engine changes a number by the notches of a wheel, and hears only how far the wheel has turned. */
export function turnNumbers(): void {
  const turn = (event: WheelEvent) => {
    const [field] = event.composedPath();
    // Many pages prevent this, or take the focus from the field.
    if (event.defaultPrevented || event.deltaY === 0 || !isNumber(field) || !field.matches(":focus:read-write")) return;
    event.preventDefault();
    const next = field.cloneNode() as HTMLInputElement;
    // Whoever may write any number still goes on by 1.
    if (next.step === "any") next.step = "";
    if (event.deltaY < 0) next.stepUp();
    else next.stepDown();
    field.select();
    // As if the person had written it: else the page isn't told once they leave the field.
    document.execCommand("insertText", false, next.value);
  };
  const follow = (event: Event) => {
    // A page that is listened to waits for that before it scrolls.
    if (isNumber(event.composedPath()[0])) addEventListener("wheel", turn, { passive: false });
    else removeEventListener("wheel", turn);
  };
  addEventListener("focusin", follow, { capture: true });
}

function isNumber(target: EventTarget | undefined): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === "number";
}
