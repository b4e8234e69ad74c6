/*
 * Opens a launch's sealed environment after comparing the relayed reply with the process's own
 * record. The public `open` normalizes the locator, reads the record through `recordOf`, and then
 * either returns an empty snapshot or hands the capsule to `EnvironmentLaunchReceiver`. That
 * receiver calls back into `authorize`, which reads the record again. The `closed` flag is shared
 * by all these steps and is checked again after waiting, since `close` may run in between.
 * Failures inside the public `open` leave it as the same error.
 */
import { hasMembers, isRecord } from "@quillmoor/encoding/value-rules";
import type { EnvironmentLaunchTarget } from "./environment-capsule.ts";
import { EnvironmentLaunchReceiver, type EnvironmentLaunchReceiverOptions } from "./environment-launch-receiver.ts";
import { ExecutionEnvironmentSnapshot } from "./execution-environment-snapshot.ts";
import {
  type CreationLocator,
  type EnvironmentLaunchAdmission,
  type EnvironmentLaunchLocator,
  environmentLaunchAdmission,
  environmentLaunchLocator,
  environmentLaunchUnavailable,
  locatorOf,
  refuseLaunchUnless,
  type TerminalLocator,
  type TurnLocator,
} from "./launch-admission.ts";
import {
  type EnvironmentLaunchContext,
  type EnvironmentLaunchKind,
  environmentLaunchContextV2,
  environmentLaunchKinds,
} from "./launch-context.ts";

/** Read a process's own records of its launches. Nothing means that no person is behind the launch. */
interface LaunchRecordReaders {
  /**
   * Leaving a reader out removes its kind from `kinds`; it doesn't mean that such launches have no
   * person.
   */
  readonly turn?: (locator: TurnLocator) => Promise<unknown>;
  readonly creation?: (locator: CreationLocator) => Promise<unknown>;
  readonly terminal?: (locator: TerminalLocator) => Promise<unknown>;
}

interface LaunchAdmissionReceiverOptions
  extends Pick<EnvironmentLaunchReceiverOptions, "purpose" | "instance" | "issuer"> {
  readonly admission: LaunchRecordReaders;
}

/** Opens the environments of launches that its process has on record, whatever a relayed reply claims. */
export interface EnvironmentLaunchAdmissionReceiver {
  readonly target: EnvironmentLaunchTarget;
  /** The launches that it can open an environment for. */
  readonly kinds: readonly EnvironmentLaunchKind[];
  open(locator: EnvironmentLaunchLocator, reply: unknown): Promise<ExecutionEnvironmentSnapshot>;
  close(): void;
}

export function createEnvironmentLaunchAdmissionReceiver({
  purpose,
  instance,
  issuer,
  admission,
}: LaunchAdmissionReceiverOptions): EnvironmentLaunchAdmissionReceiver {
  // Copied so that `kinds` and later lookups keep agreeing, even if the caller changes its object.
  const readers = { ...admission };
  // With purpose "acp" and just a `turn` reader, ["creation", "turn"] becomes ["turn"].
  const kinds = environmentLaunchKinds(purpose).filter((kind) => readers[kind] !== undefined);
  // `authorize` is hoisted, but it reads `closed`, which is initialized on the next line, so it
  // can't run during this constructor call.
  const receiver = new EnvironmentLaunchReceiver({ purpose, instance, issuer, authorize });
  let closed = false;

  async function recordOf(locator: EnvironmentLaunchLocator): Promise<EnvironmentLaunchAdmission | undefined> {
    // Must precede `ask`: for a kind without a reader that returns undefined, which would pass for
    // a launch without a person.
    refuseLaunchUnless(!closed && kinds.includes(locator.kind));
    const record = await ask(readers, locator);
    refuseLaunchUnless(!closed);
    if (record === undefined || record === null) return undefined;
    // Brings the members into their fixed order, on which the text comparisons here and in
    // `isSame` depend.
    const found = environmentLaunchAdmission(record);
    // The reader may return a valid record of some other launch. The given locator must have its
    // members in canonical order too, as `environmentLaunchLocator` and `locatorOf` produce them.
    refuseLaunchUnless(JSON.stringify(locatorOf(found)) === JSON.stringify(locator));
    return found;
  }

  /** Runs before a capsule is decrypted and again after it: the record may have been used or replaced meanwhile. */
  async function authorize(expected: EnvironmentLaunchContext): Promise<void> {
    const launch = environmentLaunchContextV2(expected).admission;
    refuseLaunchUnless(isSame(await recordOf(locatorOf(launch)), launch));
  }

  async function open(locator: EnvironmentLaunchLocator, reply: unknown): Promise<ExecutionEnvironmentSnapshot> {
    const owned = await recordOf(locator);
    refuseLaunchUnless(isRecord(reply));
    if (reply.context === null) {
      // A null context is just a claim: it holds when the process has no admission on record
      // either.
      refuseLaunchUnless(owned === undefined && hasMembers(reply, ["context"]));
      return withoutVariables(locator);
    }
    refuseLaunchUnless(owned !== undefined && hasMembers(reply, ["context", "capsule"]));
    refuseLaunchUnless(isSame(owned, environmentLaunchContextV2(reply.context).admission));
    // Passes on the process's own copy of the admission, not the one from the reply.
    const snapshot = await receiver.open(reply.capsule, { version: 2, admission: owned });
    refuseLaunchUnless(!closed);
    return snapshot;
  }

  return {
    target: receiver.target,
    kinds,
    async open(locator, reply) {
      try {
        // Without `await`, a rejection would bypass the `catch` and show the caller its real
        // cause. The name `open` means the function above, not this method.
        return await open(environmentLaunchLocator(locator), reply);
      } catch {
        throw environmentLaunchUnavailable();
      }
    },
    close() {
      closed = true;
      receiver.close();
    },
  };
}

async function ask(readers: LaunchRecordReaders, locator: EnvironmentLaunchLocator): Promise<unknown> {
  if (locator.kind === "turn") return readers.turn?.(locator);
  if (locator.kind === "creation") return readers.creation?.(locator);
  return readers.terminal?.(locator);
}

function isSame(left: EnvironmentLaunchAdmission | undefined, right: EnvironmentLaunchAdmission): boolean {
  return left !== undefined && JSON.stringify(left) === JSON.stringify(right);
}

/** For a launch without a person behind it. */
function withoutVariables(locator: EnvironmentLaunchLocator): ExecutionEnvironmentSnapshot {
  // Locators of creations and terminals carry no thread, so their scope has null.
  const threadId = locator.kind === "turn" ? locator.threadId : null;
  return new ExecutionEnvironmentSnapshot({ account: null, hostId: locator.hostId, projectId: null, threadId }, {});
}
