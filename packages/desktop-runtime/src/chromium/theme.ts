import { Emitter } from "../emitter.ts";

/** The colour scheme that pages see; empty for the system's own. */
export class Theme extends Emitter<{ change(): void }> {
  #scheme: "" | "light" | "dark" = "";

  get scheme(): string {
    return this.#scheme;
  }

  setSource(source: "system" | "light" | "dark"): void {
    this.#scheme = source === "system" ? "" : source;
    this.emit("change");
  }
}
