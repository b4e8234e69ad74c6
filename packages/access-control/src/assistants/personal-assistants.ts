import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { FilePiece } from "../channels/channel-files.ts";
import { parameters } from "../ledger/fields.ts";
import type { SendResult } from "../ledger/sends.ts";
import * as bots from "./assistant-bots.ts";
import * as claims from "./assistant-claims.ts";
import { AssistantCore, type AssistantService, byActor, owned, requireHuman, view } from "./assistant-core.ts";
import * as hosting from "./assistant-hosting.ts";
import { environment, fail } from "./assistant-input.ts";
import type * as records from "./assistant-records.ts";
import * as authority from "./bot-authority.ts";
import * as messages from "./bot-messages.ts";
import type { PersonalReadGuard } from "./owner-reads.ts";
import * as reads from "./owner-reads.ts";
import { PERSONAL_ASSISTANT_PREFIX, type PersonalAssistantOperation } from "./personal-assistant-methods.ts";

/**
 * The bots that belong to people: each is a session actor of its own, bound to its owner as they are now. The two always
 * reach each other, and the assistant reads for some seconds at a time what its owner may read. Everything runs in the
 * transaction of the command being served, and a refusal is a failure of that command.
 */
export class PersonalAssistants {
  readonly #core: AssistantCore;

  constructor(service: AssistantService, database: SqlDatabase) {
    this.#core = new AssistantCore(service, database);
  }

  /** Runs a method that starts with "quillmoor/personal-assistant/". New actors are added to `created`. */
  command(context: ActorContext, method: string, params: unknown, created: ActorRecord[]): unknown {
    // The type names what clients can reach: a case for anything else would never be called.
    const operation = method.slice(PERSONAL_ASSISTANT_PREFIX.length) as PersonalAssistantOperation;
    switch (operation) {
      case "bots/list":
        return bots.list(this.#core, context, params);
      case "bots/create":
        return bots.create(this.#core, context, params, created);
      case "bots/update":
        return bots.update(this.#core, context, params);
      case "bots/pause":
        return bots.pause(this.#core, context, params);
      case "get":
        return claims.get(this.#core, context, params);
      case "claim":
        return claims.claim(this.#core, context, params, created);
      case "revoke":
        return claims.revoke(this.#core, context, params);
      case "open":
        return claims.open(this.#core, context, params);
      default:
        return this.#botCommand(context, operation, params);
    }
  }

  /** Who is no assistant in service hears only that, and not which operations there are. */
  #botCommand(context: ActorContext, operation: PersonalAssistantOperation, params: unknown): unknown {
    const row = authority.callingBot(this.#core, context);
    switch (operation) {
      case "authorize":
        parameters(params, []);
        return authority.access(this.#core, context, row);
      case "groups/list":
        return reads.listGroups(this.#core, context, row, params);
      case "groups/history":
        return reads.groupHistory(this.#core, context, row, params);
      case "groups/search":
        return reads.searchGroup(this.#core, context, row, params);
      default:
        return fail("method_not_found", 404);
    }
  }

  // For owners

  /** Refuses whoever is no current, admitted human. */
  human(context: ActorContext): void {
    requireHuman(this.#core, context);
  }

  /** The caller's assistant of that id, or without one the default assistant. */
  owned(context: ActorContext, botId?: unknown): records.AssistantRow | undefined {
    return owned(this.#core, context, botId);
  }

  byActor(actorId: string): records.AssistantRow | undefined {
    return byActor(this.#core, actorId);
  }

  value(row: records.AssistantRow): records.PersonalAssistantView {
    return view(this.#core, row);
  }

  status(row: records.AssistantRow | undefined): records.PersonalAssistantStatus {
    return claims.status(this.#core, row);
  }

  environment(value: unknown): records.AssistantEnvironment {
    return environment(value);
  }

  // For the trusted host, in the name of an owner

  assignments(after = ""): records.AssistantAssignmentPage {
    return hosting.assignments(this.#core, after);
  }

  /** Answers a bearer token: never to be reached by a client's call. */
  provision(context: ActorContext, botId?: unknown): records.ProvisionedAssistant {
    return hosting.provision(this.#core, context, botId);
  }

  modelAuthority(context: ActorContext, botId?: unknown): records.AssistantModelAuthority {
    return hosting.modelAuthority(this.#core, context, botId);
  }

  setModel(context: ActorContext, params: unknown): { assistant: records.PersonalAssistantView } {
    return hosting.setModel(this.#core, context, params);
  }

  // For the assistants themselves

  /** The calling assistant, if it presents the credential that its host got last. */
  row(context: ActorContext): records.AssistantRow {
    return authority.callingBot(this.#core, context);
  }

  access(context: ActorContext, row: records.AssistantRow): records.AssistantAccess {
    return authority.access(this.#core, context, row);
  }

  /** Holds a context of the owner, so it stays with trusted callers. */
  readAuthority(context: ActorContext): records.AssistantReadAuthority {
    return authority.readAuthority(this.#core, context);
  }

  ownMessages(context: ActorContext, params: unknown): records.OwnMessage[] {
    return messages.ownMessages(this.#core, context, params);
  }

  attachment(context: ActorContext, params: unknown): FilePiece | null {
    return messages.attachment(this.#core, context, params);
  }

  reply(context: ActorContext, params: unknown): SendResult {
    return messages.reply(this.#core, context, params);
  }

  /** Records a read of the owner's conversations, once it is done. */
  finish(context: ActorContext, params: unknown): null {
    return reads.finish(this.#core, context, params);
  }

  /** What an assistant has read in groups: it must still be allowed to when the result of its command leaves the system. */
  groupGuard(context: ActorContext, method: string, params: unknown, result: unknown): PersonalReadGuard | undefined {
    return reads.groupGuard(this.#core, context, method, params, result);
  }

  checkGroups(context: ActorContext, guard: PersonalReadGuard): null {
    return reads.checkGroups(this.#core, context, guard);
  }

  // For the permission rules of messages

  /** Whether the two are an owner and their assistant, whichever of them asks. */
  canMessage(context: ActorContext, targetActorId: string): boolean {
    return authority.canMessage(this.#core, context, targetActorId);
  }

  /** Whether a message in a group could wake the actor. */
  inspectGroupWake(_context: ActorContext, actorId: string): records.GroupWakeInspection {
    return authority.inspectGroupWake(this.#core, actorId);
  }
}
