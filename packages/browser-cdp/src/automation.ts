import { isText } from "@quillmoor/encoding/value-rules";
import { click, fill, press, scroll } from "./act.ts";
import { asFailure, failure } from "./automation-errors.ts";
import { boundedTimeout } from "./channel/cdp-task.ts";
import type { GuestCdpOwner } from "./channel/guest-cdp-owner.ts";
import { ElementSnapshots } from "./element-snapshots.ts";
import { createFrames } from "./frames.ts";
import { InputReleases } from "./input-releases.ts";
import { type BrowserContextResult, type BrowserInspectResult, inspect, readContext, wait } from "./observe.ts";
import { type AutomationParts, OperationCall } from "./operation-call.ts";
import { unlessAsked } from "./page-questions.ts";
import {
  type AutomationInputs,
  type AutomationMethod,
  isAutomationMethod,
  onlyLooks,
  parseRequest,
} from "./requests.ts";

interface CdpAutomationOptions {
  /** 1 to 100 letters, digits or hyphens that no other automation has. */
  instanceId: string;
  transport: Pick<GuestCdpOwner, "send" | "subscribe">;
  /** The frames that run in processes of their own, as they are now. */
  sessions(): { sessionId: string }[];
  /** The operating system, as in `process.platform`. */
  platform: string;
  /** Makes the page draw while an operation runs. Gives what ends that. */
  acquireDrawing(): (() => void) | Promise<() => void>;
}

export interface AutomationInvocation {
  signal?: AbortSignal;
  /** Throws to refuse the operation; asked again at each of its steps. */
  validate?(): void;
  timeoutMs?: number;
}

/** What agents can count on. */
export const CAPABILITIES = Object.freeze({
  protocolVersion: 1,
  backend: "chromium-devtools",
  domInspection: true,
  semanticInput: true,
  trustedInput: true,
  networkObservation: "none",
  screenshot: false,
  deviceEmulation: "none",
});

const OPERATIONS = { inspect, readContext, click, fill, press, scroll, wait } satisfies {
  [Name in AutomationMethod]: (call: OperationCall, input: AutomationInputs[Name]) => Promise<unknown>;
};

type AutomationValue<Name extends AutomationMethod> = Awaited<ReturnType<(typeof OPERATIONS)[Name]>>;

export function createCdpAutomation(options: CdpAutomationOptions): CdpAutomation {
  return new CdpAutomation(options);
}

/** What agents do with one page. Operations run one after another, in the order in which they were asked for. */
export class CdpAutomation {
  readonly capabilities = CAPABILITIES;
  readonly #options: CdpAutomationOptions;
  readonly #parts: AutomationParts;
  readonly #disposal = new AbortController();
  /** Done when the operation that was asked for last has ended. */
  #last: Promise<unknown> = Promise.resolve();
  #count = 0;

  constructor(options: CdpAutomationOptions) {
    const { instanceId, platform, transport, sessions } = options;
    if (!isText(instanceId, { max: 100 }) || /[^a-zA-Z0-9-]/.test(instanceId)) {
      throw failure("INVALID_ARGUMENT", "A unique browser instance identity is required");
    }
    this.#options = options;
    this.#parts = {
      instanceId,
      platform,
      transport,
      frames: createFrames(transport, sessions, `quillmoor.browser.${instanceId}`),
      releases: new InputReleases(transport),
      snapshots: new ElementSnapshots(),
    };
  }

  /** Every failure is a `BrowserAutomationError`. */
  async invoke<Name extends AutomationMethod>(
    method: Name,
    input: unknown = {},
    invocation: AutomationInvocation = {},
  ): Promise<AutomationValue<Name>> {
    if (invocation.signal?.aborted) throw cancelled();
    if (!isAutomationMethod(method)) throw failure("INVALID_ARGUMENT", "Unsupported browser operation");
    this.#admit(invocation);
    const request = parseRequest(method, input, this.#options.platform);
    const operation = this.#last.then(() => this.#run(method, request, invocation));
    this.#last = operation.catch(() => {}); // Only its own caller hears of it.
    return operation as Promise<AutomationValue<Name>>;
  }

  inspect(invocation?: AutomationInvocation): Promise<BrowserInspectResult> {
    return this.invoke("inspect", {}, invocation);
  }

  readContext(
    input?: AutomationInputs["readContext"],
    invocation?: AutomationInvocation,
  ): Promise<BrowserContextResult> {
    return this.invoke("readContext", input, invocation);
  }

  click(input: AutomationInputs["click"], invocation?: AutomationInvocation): Promise<void> {
    return this.invoke("click", input, invocation);
  }

  fill(input: AutomationInputs["fill"], invocation?: AutomationInvocation): Promise<void> {
    return this.invoke("fill", input, invocation);
  }

  press(input: AutomationInputs["press"], invocation?: AutomationInvocation): Promise<void> {
    return this.invoke("press", input, invocation);
  }

  scroll(input: AutomationInputs["scroll"], invocation?: AutomationInvocation): Promise<void> {
    return this.invoke("scroll", input, invocation);
  }

  wait(input: AutomationInputs["wait"], invocation?: AutomationInvocation): Promise<void> {
    return this.invoke("wait", input, invocation);
  }

  /** The owner of the page stays, for whoever made it. */
  dispose(): void {
    if (this.#disposal.signal.aborted) return;
    this.#disposal.abort();
    this.#parts.frames.dispose();
    this.#parts.snapshots.clear();
  }

  #admit({ validate }: AutomationInvocation): void {
    if (this.#disposal.signal.aborted) throw failure("PAGE_CLOSED", "Browser automation was disposed");
    validate?.();
  }

  async #run(method: AutomationMethod, input: object, invocation: AutomationInvocation): Promise<unknown> {
    this.#admit(invocation);
    if (this.#parts.releases.uncertain && !onlyLooks(method)) {
      const message = "Browser input release was not confirmed; close and reopen this browser tab";
      throw failure("INPUT_STATE_UNKNOWN", message, "unknown");
    }
    const { timeoutMs = "timeoutMs" in input ? (input.timeoutMs as number) + 2_000 : 30_000 } = invocation;
    const signals = [this.#disposal.signal, AbortSignal.timeout(boundedTimeout(timeoutMs)), invocation.signal];
    const signal = AbortSignal.any(signals.filter((each) => each !== undefined));
    const call = new OperationCall(this.#parts, ++this.#count, signal, () => {
      this.#admit(invocation);
      if (signal.aborted) throw cancelled();
    });
    const operate = async () => {
      try {
        // Waiting, it looks for them again and again.
        if (method !== "wait") await call.listFrames();
        return await (OPERATIONS[method] as (call: OperationCall, input: object) => Promise<unknown>)(call, input);
      } finally {
        await call.releaseObjects();
      }
    };
    let restoreDrawing: (() => void) | undefined;
    try {
      restoreDrawing = await this.#options.acquireDrawing();
      call.check();
      return await (onlyLooks(method) ? operate() : unlessAsked(this.#options.transport, operate));
    } catch (error) {
      const outcome = call.hasEffects ? "unknown" : "not-dispatched";
      throw asFailure(error, "BROWSER_ERROR", "Browser operation failed", outcome);
    } finally {
      restoreDrawing?.();
    }
  }
}

function cancelled(): Error {
  return failure("CDP_ABORTED", "Browser operation cancelled");
}
