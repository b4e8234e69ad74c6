import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import type { PersonalAssistantStatus, PersonalAssistantView } from "../assistants/assistant-records.ts";
import { PersonalAssistants } from "../assistants/personal-assistants.ts";
import { openTestCollaboration, type TestCollaboration } from "./test-collaboration.ts";

/** People with their personal assistants, on one collaboration service. */
export class TestAssistants {
  readonly fixture: TestCollaboration;
  readonly registry: PersonalAssistants;

  constructor(fixture: TestCollaboration) {
    this.fixture = fixture;
    this.registry = new PersonalAssistants(fixture.service, fixture.database);
  }

  /** Runs a public method, named without its prefix, in a transaction as the serial writer does. */
  run<Result = PersonalAssistantStatus>(
    context: ActorContext,
    method: string,
    params: unknown = {},
    created: ActorRecord[] = [],
  ): Result {
    return this.fixture.database.transaction(
      () => this.registry.command(context, `quillmoor/personal-assistant/${method}`, params, created) as Result,
    );
  }

  /** A further assistant beside the default one. */
  create(owner: ActorContext, name: string): PersonalAssistantView {
    const params = { name, duties: "", environment: { kind: "local" }, clientRequestId: crypto.randomUUID() };
    return this.run(owner, "bots/create", params).assistant!;
  }

  /** What the host does before it runs an assistant: the context is the assistant's own. */
  provision(owner: ActorContext, assistant: PersonalAssistantView): ActorContext {
    const { credential } = this.registry.provision(owner, assistant.binding.botId);
    return this.fixture.actors.authenticateSession(credential.token)!;
  }
}

export function openTestAssistants(): TestAssistants {
  return new TestAssistants(openTestCollaboration());
}
