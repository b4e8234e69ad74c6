import type { TerminalOwnerEvent } from "../terminals/terminal-protocol.ts";

/** For tests: what terminals have printed and how they ended, by handle, and ways to wait for it. */
export class TerminalLog {
  readonly #output = new Map<string, string>();
  readonly #exitCodes = new Map<string, number>();
  #changed = Promise.withResolvers<void>();

  note(event: TerminalOwnerEvent): void {
    const { processHandle } = event.params;
    if (event.method === "process/exited") this.#exitCodes.set(processHandle, event.params.exitCode);
    else this.#output.set(processHandle, this.output(processHandle) + textOf(event.params));
    this.#changed.resolve();
    this.#changed = Promise.withResolvers();
  }

  /** Nothing more will come: whoever waits for it fails. */
  end(reason: Error): void {
    this.#changed.promise.catch(() => {});
    this.#changed.reject(reason);
  }

  output(processHandle: string): string {
    return this.#output.get(processHandle) ?? "";
  }

  /** All output once it holds the text. */
  async printed(processHandle: string, text: string): Promise<string> {
    while (!this.output(processHandle).includes(text)) {
      if (this.#exitCodes.has(processHandle)) throw new Error(`Ended with: ${this.output(processHandle)}`);
      await this.#changed.promise;
    }
    return this.output(processHandle);
  }

  async exited(processHandle: string): Promise<number> {
    while (!this.#exitCodes.has(processHandle)) await this.#changed.promise;
    return this.#exitCodes.get(processHandle)!;
  }
}

export function textOf({ deltaBase64 }: { readonly deltaBase64: string }): string {
  return Buffer.from(deltaBase64, "base64").toString("latin1");
}
