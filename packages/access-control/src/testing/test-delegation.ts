import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ConversationDelegation } from "../collaboration/conversations/delegation-authorities.ts";
import { openTestCollaboration, type TestCollaboration } from "./test-collaboration.ts";

/** A person whose conversation threads act in their name. */
export class TestDelegation {
  readonly fixture: TestCollaboration;
  readonly ann: ActorContext;
  #calls = 0;

  constructor(fixture: TestCollaboration) {
    this.fixture = fixture;
    this.ann = fixture.human("Ann");
  }

  /** What a turn may pass on that Ann has started in a thread. */
  delegate(threadId: string, turnId = "turn"): ConversationDelegation {
    const { service } = this.fixture;
    const inputId = `input-of-${turnId}`;
    service.authorizeExecution(this.ann, threadId, inputId);
    service.executionStarted(threadId, inputId, turnId);
    return service.delegation(threadId, turnId);
  }

  /** Accepts the call of a tool that spawns a thread, and answers the operation's id. */
  spawn(delegationId: string, targetThreadId: string | null = null): string {
    this.#calls += 1;
    const operation = this.fixture.service.orchestration.accept({
      toolCallKey: `call-${this.#calls}`,
      arguments: {},
      delegationId,
      issuerActorId: this.ann.actorId,
      kind: "spawn",
      senderThreadId: "source",
      targetThreadId,
      clientMessageId: null,
      mode: "queue",
    });
    return operation.operationId;
  }
}

export function openTestDelegation(): TestDelegation {
  return new TestDelegation(openTestCollaboration());
}
