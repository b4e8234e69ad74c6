/*
 * Turns an untyped body into a call on the collaboration operations. `command` separates the
 * action's name from its arguments and finds the handler in a fixed map. The handlers in this
 * module refuse unknown fields and wrong types with status 400, fill in defaults and pass the
 * values on; other actions go straight to their operation with the arguments as they came. No
 * grants are checked here: the context is handed along for the operations to judge.
 */
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type {
  CollaborationSubmission,
  ConversationSuggestions,
  MetadataDiscovery,
} from "../../ledger/execution-port.ts";
import { CollaborationError, fields, optionalText, record, text } from "../../ledger/fields.ts";
import { createConversation, isHostDirectory, lookupCreation } from "../conversations/conversation-creation.ts";
import * as proxy from "../conversations/conversation-proxy.ts";
import { sendConversation } from "../conversations/conversation-sends.ts";
import { orchestrationView } from "../conversations/orchestration-view.ts";
import { conversationDelivery, lookupConversation } from "../core/conversation-deliveries.ts";
import type { CollaborationCore } from "../core/core.ts";
import { getRequest } from "../core/request-lookups.ts";
import { cancel } from "./cancellation.ts";

/** Runs the action that the body names, with the body's other members as its arguments. */
export async function command(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  // `action` is taken out first, since the handlers' `fields` checks would otherwise refuse it as
  // an unexpected field.
  const { action, ...args } = record(body);
  // `action` may be of any type here. A Map finds only the keys put into it, so a missing action
  // or a name like `constructor` ends in the 400 below.
  const run = ACTIONS.get(action);
  if (!run) throw new CollaborationError(400, "unknown_collaboration_action");
  return run(core, context, args, submission);
}

type Arguments = Record<string, unknown>;
/**
 * The handlers in this module leave `submission` out of their parameters; it matters only to
 * entries that point directly at an operation or, like the archive ones, forward the remaining
 * arguments.
 */
type Action = (
  core: CollaborationCore,
  context: ActorContext,
  args: Arguments,
  submission: CollaborationSubmission | undefined,
) => unknown;

/** Actions without a check of their own here leave their arguments to the operation. */
const ACTIONS: ReadonlyMap<unknown, Action> = new Map<unknown, Action>([
  ["servers", servers],
  ["projects", proxy.projects],
  ["models", proxy.models],
  ["options", proxy.executionOptions],
  ["metadata", metadata],
  [
    "discover",
    (core, context, args) => (args.metadataOnly === true ? discoverMetadata : discover)(core, context, args),
  ],
  ["orchestration", orchestration],
  ["reference", reference],
  ["read", read],
  ["archive", (core, context, ...given) => proxy.setConversationArchived(core, context, "archive", ...given)],
  ["unarchive", (core, context, ...given) => proxy.setConversationArchived(core, context, "unarchive", ...given)],
  ["create", createConversation],
  ["createLookup", lookupCreation],
  ["send", send],
  ["lookup", lookup],
  ["delivery", delivery],
  ["cancel", cancelRequest],
]);

function servers(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  // An empty list means that any argument at all is refused.
  fields(args, []);
  return proxy.servers(core, context);
}

function metadata(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  fields(args, ["reference"]);
  return proxy.metadata(core, context, args.reference);
}

function discoverMetadata(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  // `metadataOnly` has already served to choose this handler, but it is still among the arguments
  // and has to be allowed.
  fields(args, ["serverId", "cursor", "includeTitle", "metadataOnly", "projectId", "cwd"]);
  const includeTitle = optionalFlag(args.includeTitle) ?? false;
  // Runs before the general text check on `cwd`, so a relative path such as `here`, or one with a
  // line break, gets this more telling code.
  if (args.cwd !== undefined && !isHostDirectory(args.cwd)) throw new CollaborationError(400, "absolute_cwd_required");
  const serverId = text(args.serverId);
  const cursor = discoveryCursor(args.cursor, 4096);
  const projectId = optionalText(args.projectId);
  const cwd = optionalText(args.cwd, 4096);
  // An absent `projectId` or `cwd` is left out altogether, so the host doesn't see a key with the
  // value undefined.
  const options: MetadataDiscovery = {
    serverId,
    cursor,
    includeTitle,
    ...(projectId !== undefined && { projectId }),
    ...(cwd !== undefined && { cwd }),
  };
  return proxy.discoverMetadata(core, context, options);
}

function discover(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  // `metadataOnly` isn't allowed here: a body with `metadataOnly: false` lands in this handler and
  // is refused, not read as a plain listing.
  fields(args, ["search", "cursor", "suggestions", "limit", "sourceThreadId"]);
  const suggestions = conversationSuggestions(args);
  const cursor = discoveryCursor(args.cursor, 2048);
  // Only a missing search gets a default. A given one is passed on without a check of its type.
  return proxy.discover(core, context, args.search === undefined ? "" : args.search, cursor, suggestions);
}

/** Suggestions are a single short page; only they have a limit and a source. */
function conversationSuggestions(args: Arguments): ConversationSuggestions | undefined {
  const { suggestions, cursor, limit } = args;
  // Any one of the three fields makes this a request for suggestions. `{ limit: 5 }` alone
  // therefore gets past this line and fails below, because `suggestions` isn't true.
  if (suggestions === undefined && limit === undefined && args.sourceThreadId === undefined) return undefined;
  const isFirstPage = cursor === undefined || cursor === null;
  // The limit is required and runs from 1 to 20. A cursor is accepted only as null or missing,
  // since there is no second page to point to.
  if (suggestions !== true || !isFirstPage || !isWholeNumber(limit, 1, 20)) throw invalidField();
  const sourceThreadId = optionalText(args.sourceThreadId);
  return { limit, ...(sourceThreadId !== undefined && { sourceThreadId }) };
}

/** Both discoveries take null for the first page, as they answer null after the last. */
function discoveryCursor(value: unknown, max: number): string | null {
  // Null is answered first because `optionalText` refuses it; a missing value comes back as
  // undefined and becomes null too.
  return value === null ? null : (optionalText(value, max) ?? null);
}

function orchestration(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  fields(args, ["threadId", "calls"]);
  // `calls` goes on unchecked, so its shape is for the view to judge.
  return orchestrationView(core, context, text(args.threadId), args.calls);
}

function reference(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  fields(args, ["threadId"]);
  return proxy.reference(core, context, text(args.threadId));
}

function read(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  fields(args, ["reference", "cursor", "bounded", "tail"]);
  const bounded = optionalFlag(args.bounded) ?? false;
  const { tail } = args;
  // Only the type is checked here, so the string `3` fails while any number passes on to the
  // proxy.
  if (tail !== undefined && typeof tail !== "number") throw new CollaborationError(400, "invalid_tail");
  // Other than in the discoveries, the first page is asked for by leaving the cursor out: an
  // explicit null is refused.
  const cursor = optionalText(args.cursor, 4096) ?? null;
  return proxy.readConversation(core, context, args.reference, cursor, bounded, tail);
}

function send(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  const sent = sendConversation(core, context, args);
  // Started after the send has been made, so that the pass can find it, and not awaited: the
  // answer doesn't tell whether the host has taken the message. A send that throws starts no pass.
  core.startPass();
  return sent;
}

function lookup(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  fields(args, ["reference", "idempotencyKey"]);
  return lookupConversation(core, context, args.reference, text(args.idempotencyKey, 128));
}

function delivery(core: CollaborationCore, context: ActorContext, args: Arguments): unknown {
  // The two forms take different fields. Any `metadataOnly` other than true falls through to the
  // second form, which refuses the field.
  if (args.metadataOnly === true) {
    fields(args, ["reference", "requestId", "metadataOnly"]);
    return conversationDelivery(core, context, args.reference, text(args.requestId));
  }
  fields(args, ["requestId"]);
  return getRequest(core, context, text(args.requestId));
}

async function cancelRequest(core: CollaborationCore, context: ActorContext, args: Arguments): Promise<unknown> {
  fields(args, ["requestId"]);
  // `cancel` calls this before and after it waits for the host. On the second call it runs ahead
  // of the repeated lookup, so a caller whose context lapsed during the wait gets a 401 and not a
  // missing request.
  await cancel(core, context, text(args.requestId), () => {
    if (!core.actors.isCurrent(context)) throw new CollaborationError(401, "actor_authentication_required");
  });
  return { cancelled: true };
}

/**
 * Passes undefined through so that the handler can choose the default. Values that are merely
 * truthy or falsy, such as 1 or null, are refused.
 */
function optionalFlag(value: unknown): boolean | undefined {
  if (value !== undefined && typeof value !== "boolean") throw invalidField();
  return value;
}

function invalidField(): CollaborationError {
  return new CollaborationError(400, "invalid_field");
}
