/// <reference lib="dom" />
import type { Tell } from "./guest-input.ts";

/** What a person pastes. */
export interface Pasted {
  text: string;
  html: string;
  /** As data URLs. */
  pictures: string[];
}

export function passOnPastes(field: HTMLElement, tell: Tell): void {
  field.addEventListener("paste", (event) => {
    event.preventDefault();
    const { clipboardData } = event;
    if (clipboardData === null) return;
    const [text, html] = [clipboardData.getData("text/plain"), clipboardData.getData("text/html")];
    const files = [...clipboardData.files].filter(({ type }) => type.startsWith("image/"));
    const paste = (pictures: string[]) => tell("paste", { text, html, pictures } satisfies Pasted);
    if (files.length === 0) paste([]);
    else void Promise.all(files.map(dataUrl)).then(paste);
  });
}

function dataUrl(file: File): Promise<string> {
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.readAsDataURL(file);
  });
}
