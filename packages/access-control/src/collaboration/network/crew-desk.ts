/*
 * Fetches a bot's desk from its assistant host and cuts it down to what the caller may see.
 * `crewDesk` has the caller's authority read, calls the host under it, and passes the raw answer
 * through `parseDesk` and then `deskView`. The first refuses answers with a wrong shape or size,
 * the second replaces actor ids by members of the space and copies only known fields. Operations
 * are requested, parsed and shown only if the authority allows an audit.
 */
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CrewDeskAuthority, CrewPerson } from "../../crews/crew-records.ts";
import { CollaborationError, fields, text } from "../../ledger/fields.ts";
import type { CollaborationCore } from "../core/core.ts";
import { withinAssistant } from "./assistant-authority.ts";
import { communicate } from "./storage-bridge.ts";

/** What members of a space see of a bot at work. */
export interface CrewDeskView extends Pick<CrewDeskAuthority, "environment" | "model" | "contacts"> {
  readonly conversations: readonly { readonly actor: CrewPerson; readonly updatedAt: number }[];
  readonly selected: {
    readonly actor: CrewPerson;
    /**
     * Only messages with the role `user` carry an author.
     */
    readonly messages: readonly (Omit<DeskMessage, "authorId"> & { readonly author?: CrewPerson })[];
    readonly works: readonly DeskWork[];
  } | null;
  /** Only for those who may audit the bot. */
  readonly operations?: readonly (Pick<DeskOperation, "id" | "tool" | "summary" | "at"> & {
    /**
     * Null when the actor isn't a member of the space. For `to`, null means a target who isn't a
     * member, while a missing field means that the operation had no target.
     */
    readonly onBehalfOf: CrewPerson | null;
    readonly to?: CrewPerson | null;
  })[];
}

/** The tools whose use a desk shows. */
export const CREW_OPERATION_TOOLS: readonly unknown[] = [
  "environment_run",
  "platform_read",
  "thread_command",
  "crew_dispatch",
  "crew_message",
];

/** A bot's desk as its host answers it. Its people are actor ids, and a missing list is empty. */
interface Desk {
  /**
   * These two types are what the view needs, not what was verified: entries are only known to be
   * objects until `deskView` sorts them out.
   */
  readonly conversations: readonly { readonly actorId: string; readonly updatedAt: number }[];
  readonly selected: {
    readonly actorId: string;
    readonly messages: readonly DeskMessage[];
    readonly works: readonly DeskWork[];
  } | null;
  readonly operations: readonly DeskOperation[];
}

interface DeskMessage {
  readonly id: string;
  readonly role: "user" | "assistant";
  readonly text: string;
  readonly at: number;
  /**
   * May be missing even on a user's message, which the view then ascribes to the person whose
   * conversation is selected.
   */
  readonly authorId?: string;
}

interface DeskWork {
  readonly id: string;
  readonly title: string;
  readonly status: string;
  readonly updatedAt: number;
}

interface DeskOperation {
  readonly id: string;
  readonly tool: string;
  readonly summary: string;
  readonly at: number;
  readonly actorId: string;
  readonly targetId?: string;
}

/** `botId` is the bot's actor id. With an `actorId` the desk shows the bot's conversation with that person. */
export async function crewDesk(core: CollaborationCore, context: ActorContext, input: unknown): Promise<CrewDeskView> {
  const params = fields(input, ["botId", "actorId"]);
  // The `botId` of the input is an actor id and is sent as such. The `botId` given to the host
  // below comes from the authority and is a different id.
  const readAuthority = () =>
    communicate(core, context, "crew/desk-authority", { actorId: params.botId }) as Promise<CrewDeskAuthority>;
  const { authority, result } = await withinAssistant(core, readAuthority, async (host, { botId, epoch, audit }) => {
    if (!host?.desk) throw unavailable();
    // Options that don't apply are left out, so the host gets `operations` only for an auditor.
    const options = {
      ...(params.actorId !== undefined && { actorId: text(params.actorId) }),
      ...(audit && { operations: true as const }),
    };
    try {
      // The `await` is needed: without it a rejected promise would leave the `try` block before
      // the `catch` could turn it into a 503.
      return await host.desk(botId, epoch, options);
    } catch {
      // Whatever the host suffers from, its desk can't be shown now.
      throw unavailable();
    }
  });
  // Parsing happens outside the `catch` above, so a malformed answer is reported as a 502 and
  // isn't mistaken for a host that can't be reached.
  return deskView(parseDesk(result, authority.audit), authority);
}

function unavailable(): CollaborationError {
  return new CollaborationError(503, "crew_desk_unavailable");
}

function deskView({ conversations, selected, operations }: Desk, authority: CrewDeskAuthority): CrewDeskView {
  const members = new Map(authority.members.map((member) => [member.actorId, member]));
  // Ids that are missing or belong to nobody in the space give null, and each use below decides
  // what that means.
  const person = (actorId: string | undefined) => members.get(actorId ?? "") ?? null;
  // Someone who isn't a member makes the whole `selected` part null, messages and works included.
  const selectedActor = person(selected?.actorId);
  return {
    environment: authority.environment,
    model: authority.model,
    contacts: authority.contacts,
    conversations: conversations.flatMap(({ actorId, updatedAt }) => {
      const actor = person(actorId);
      // The empty array makes `flatMap` drop the entry, so one bad conversation doesn't cost the
      // caller the rest of the desk.
      return actor && isWholeNumber(updatedAt) ? { actor, updatedAt } : [];
    }),
    selected: selected &&
      selectedActor && {
        actor: selectedActor,
        messages: selected.messages.map(({ authorId, id, role, text: content, at }) => ({
          id,
          role,
          text: content,
          at,
          ...(role === "user" && { author: person(authorId) ?? selectedActor }),
        })),
        works: selected.works.map(({ id, title, status, updatedAt }) => ({ id, title, status, updatedAt })),
      },
    ...(authority.audit && {
      operations: operations.map(({ id, tool, summary, at, actorId, targetId }) => ({
        id,
        tool,
        summary,
        at,
        onBehalfOf: person(actorId),
        ...(targetId !== undefined && { to: person(targetId) }),
      })),
    }),
  };
}

// The host's answer is bounded before anybody sees it

function parseDesk(value: unknown, audit: boolean): Desk {
  const desk = item(value);
  // A missing selection and null both mean that none is shown; any other value that isn't an
  // object fails the desk.
  const selected = desk.selected === undefined || desk.selected === null ? null : item(desk.selected);
  // `actorId` is taken over unchecked, as a value of another type merely finds no member later.
  // Without the audit right the operations aren't looked at, so faults in them don't matter to an
  // ordinary member.
  return {
    // Whom a conversation is with, and when it was last touched, may be anything: the view drops what it can't show.
    conversations: list(desk.conversations, 200, () => true),
    selected: selected && {
      actorId: selected.actorId as string,
      messages: list(selected.messages, 100, isMessage),
      works: list(selected.works, 20, isWork),
    },
    operations: audit ? list(desk.operations, 50, isOperation) : [],
  };
}

/**
 * Unknown extra fields don't fail a message; they vanish when the view copies the named ones.
 */
function isMessage({ id, role, text: content, at, authorId }: Fields): boolean {
  return (
    isString(id, 256) &&
    (role === "user" || role === "assistant") &&
    isString(content, 16_384) &&
    isWholeNumber(at) &&
    (authorId === undefined || isString(authorId, 256))
  );
}

function isWork({ id, title, status, updatedAt }: Fields): boolean {
  return isString(id, 256) && isString(title, 512) && isString(status, 64) && isWholeNumber(updatedAt);
}

/**
 * A tool outside `CREW_OPERATION_TOOLS` fails the whole desk and isn't filtered out: `shell` leads
 * to a 502.
 */
function isOperation({ id, tool, summary, at, actorId, targetId }: Fields): boolean {
  return (
    isString(id, 300) &&
    CREW_OPERATION_TOOLS.includes(tool) &&
    isString(summary, 512) &&
    isWholeNumber(at) &&
    isString(actorId, 256) &&
    (targetId === undefined || isString(targetId, 256))
  );
}

type Fields = Readonly<Record<string, unknown>>;

/**
 * Undefined and null count as an empty list. A list over its maximum is refused and not shortened,
 * and its length is tested before its entries. The result's type is only as true as `isValid`
 * makes it.
 */
function list<Item>(value: unknown, max: number, isValid: (item: Fields) => boolean): Item[] {
  const items = value ?? [];
  if (!Array.isArray(items) || items.length > max || !items.every((entry) => isValid(item(entry)))) throw invalidDesk();
  return items;
}

function item(value: unknown): Fields {
  if (typeof value !== "object" || value === null) throw invalidDesk();
  return value as Fields;
}

/**
 * Empty strings are valid, as in a message without text; only the type and the upper bound matter.
 */
function isString(value: unknown, max: number): value is string {
  return isText(value, { max, empty: true });
}

/**
 * A 502 puts the fault in the host's answer, in contrast to the 503 for a host that gives none.
 */
function invalidDesk(): CollaborationError {
  return new CollaborationError(502, "crew_desk_invalid");
}
