import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import { type AutomationInvocation, type CdpAutomation, createCdpAutomation } from "./automation.ts";
import type { BrowserAutomationError } from "./automation-errors.ts";
import { createGuestCdpOwner, type GuestCdpOwner } from "./channel/guest-cdp-owner.ts";

/** An agent that works in a page. */
export class Agent {
  readonly page: Page;
  readonly owner: GuestCdpOwner;
  readonly automation: CdpAutomation;
  /** Called right before each command of the automation goes out, which waits for it. */
  onCommand: ((...command: Parameters<GuestCdpOwner["send"]>) => unknown) | null = null;

  static async in(page: Page): Promise<Agent> {
    const agent = new Agent(page);
    await agent.owner.ready;
    return agent;
  }

  private constructor(page: Page) {
    this.page = page;
    this.owner = createGuestCdpOwner(page, {
      initializeTarget: (send) => send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    });
    this.automation = createCdpAutomation({
      instanceId: `test-${page.id}`,
      transport: {
        subscribe: (listen) => this.owner.subscribe(listen),
        send: async (...command) => {
          await this.onCommand?.(...command);
          return this.owner.send(...command);
        },
      },
      sessions: () => this.owner.targetSessions(),
      platform: "linux",
      acquireDrawing: () => () => {},
    });
  }

  /** What the agent may do until the page shows another document. */
  lease(): Required<Pick<AutomationInvocation, "signal" | "validate">> & { release(): void } {
    const abort = new AbortController();
    const release = () => abort.abort();
    const off = this.page.on("navigationStart", release);
    abort.signal.addEventListener("abort", off);
    const validate = () => {
      if (abort.signal.aborted)
        throw Object.assign(new Error("Browser document changed"), { code: "DOCUMENT_CHANGED" });
    };
    return { signal: abort.signal, validate, release };
  }

  /** How to name the one element with this name. */
  async find(name: string): Promise<{ ref: string; expectedRevision: number }> {
    const { elements, revision } = await this.automation.inspect();
    const found = elements.filter((element) => element.name === name);
    if (found.length !== 1) throw new Error(`${found.length} elements are called ${name}: ${JSON.stringify(elements)}`);
    return { ref: found[0]!.ref, expectedRevision: revision };
  }

  async read(): Promise<string> {
    return (await this.automation.readContext()).content;
  }
}

/** "done", or the code of the failure. */
export async function endOf(operation: Promise<unknown>): Promise<string> {
  return operation.then(
    () => "done",
    (error: BrowserAutomationError) => error.code,
  );
}
