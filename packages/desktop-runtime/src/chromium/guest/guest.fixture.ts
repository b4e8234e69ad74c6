import type { Page } from "../../contract/page.ts";
import type { Step } from "../page-world/pieces.ts";
import { arrival, becomes, run } from "../real-runtime.fixture.ts";

/** Shows a guest of 300 x 400 pixels in the page, and gives it once it has loaded and hears the person. */
export async function show(page: Page, url: string, { left = 0, tab = "1" } = {}): Promise<Page> {
  const attached = new Promise<Page>((resolve) => {
    const off = page.on("guestAttached", (guest) => {
      off();
      resolve(guest);
    });
  });
  await run(
    page,
    `{ const guest = document.createElement("quillmoor-guest");
       guest.setAttribute("style", "position: absolute; top: 0; left: ${left}px; width: 300px; height: 400px");
       guest.setAttribute("partition", "persist:quillmoor-browser:browser-${tab}");
       guest.setAttribute("src", "${url}");
       document.body.append(guest); } 0`,
  );
  const guest = await attached;
  guest.debugger.attach("1.3");
  await arrival(guest, url);
  await painted(guest);
  return guest;
}

/** Done when the person sees the page: what they do before is meant for the last one. */
export async function painted(guest: Page): Promise<void> {
  await run(guest, "new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve())))");
}

/** Done when the guest has another document after this call on its element. */
export async function send(page: Page, guest: Page, call: string): Promise<void> {
  const left = new Promise<void>((resolve) => guest.on("loaded", resolve));
  await run(page, `document.querySelector("quillmoor-guest").${call}; 0`);
  await left;
  await arrival(guest, guest.url());
}

/** Done when the guest's element tells that the guest, or the one that has taken its place, shows this. */
export async function shows(page: Page, url: string): Promise<void> {
  await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-url") === "${url}"`);
}

/** The person chooses another address for the guest. */
export async function visit(page: Page, url: string): Promise<void> {
  await run(page, `document.querySelector("quillmoor-guest").setAttribute("src", "${url}"); 0`);
}

/** The person presses a button beside the address. */
export async function go(page: Page, step: Step): Promise<void> {
  await run(page, `document.querySelector("quillmoor-guest").dispatchEvent(new Event("guest-${step}")); 0`);
}
