/// <reference lib="dom" />
import { textsFor } from "./texts.ts";
import { Workbench } from "./workbench.ts";

function report(error: unknown): void {
  const { message, stack } = error instanceof Error ? error : new Error(String(error));
  const body = JSON.stringify({ message, stack });
  fetch("/__quillmoor_runtime_error", { method: "POST", body }).catch(() => {
    // Nobody is there to read it.
  });
}

addEventListener("error", ({ error, message }) => report(error ?? message));
addEventListener("unhandledrejection", ({ reason }) => report(reason));

const outside = document.getElementById("outside")!;
const desktop = globalThis.quillmoorDesktop;
outside.hidden = desktop !== undefined;
if (desktop) void Workbench.open(desktop);
else outside.querySelector("p")!.textContent = textsFor(navigator.language).outside;
