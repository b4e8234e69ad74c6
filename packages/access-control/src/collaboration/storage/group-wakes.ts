import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelMember } from "../../channels/channel-records.ts";
import { callExtensionHook } from "../../channels/communication-extension.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import { allows } from "../core/access.ts";
import { inspectGroupWake } from "../core/assistant-line.ts";
import type { CollaborationCore } from "../core/core.ts";
import { createRequest } from "../core/execution-requests.ts";
import { binding } from "../core/run-bindings.ts";

/** A member of a group, and whether a message of the caller could wake it. */
export interface ChannelMemberView extends ChannelMember {
  /** Whatever the communication extension says about mentions of this member. */
  readonly mentionDelivery?: unknown;
  readonly canWake: boolean;
  readonly wakeHint?: WakeHint;
}

type WakeHint = "no_permission" | "paused" | "private_dm_only" | "no_model" | "host_offline";

/** Whether a message of the caller could set a member of the group to work. `waker`: the caller wakes anybody here. */
export function wakeState(
  core: CollaborationCore,
  context: ActorContext,
  member: ChannelMember,
  waker: boolean,
): Pick<ChannelMemberView, "canWake" | "wakeHint"> {
  if (member.actorKind !== "session") return { canWake: false };
  const wakeHint = obstacle(core, context, member.actorId, waker);
  return wakeHint ? { canWake: false, wakeHint } : { canWake: true };
}

function obstacle(core: CollaborationCore, context: ActorContext, actorId: string, waker: boolean): WakeHint | null {
  const allowed = waker && allows(core, context, actorId, "execution.queue");
  if (binding(core, actorId)) return allowed ? null : "no_permission";
  const assistant = inspectGroupWake(core, context, actorId);
  if (!assistant.managed) return allowed ? "host_offline" : "no_permission";
  if (assistant.paused) return "paused";
  if (assistant.isDefault || !isInCrewSpace(core, actorId)) return "private_dm_only";
  if (!assistant.hasModel) return "no_model";
  if (!allowed) return "no_permission";
  return assistant.provisioned ? null : "host_offline";
}

function isInCrewSpace(core: CollaborationCore, actorId: string): boolean {
  return (core.attached.crew?.contact.botSpace(actorId) ?? null) !== null;
}

interface GroupMessage {
  readonly channelId: string;
  readonly messageId: string;
  readonly body: string;
}

/** Sets a member to work on a group message: by the extension, as work of its crew, or with an execution request. */
export function wakeMember(
  core: CollaborationCore,
  context: ActorContext,
  actorId: string,
  { channelId, messageId, body }: GroupMessage,
): void {
  const { service, database } = core;
  const woken = callExtensionHook("nativeMessage", service, database, context, channelId, messageId, body, actorId);
  if (woken === true || openCrewWork(core, context, actorId, messageId)) return;
  try {
    createRequest(core, context, actorId, [messageId], { mode: "queue" });
  } catch (error) {
    const refused = error instanceof CollaborationError && (error.status === 403 || error.code === "session_not_bound");
    throw refused ? new CollaborationError(409, "channel_wake_unavailable") : error;
  }
}

function openCrewWork(core: CollaborationCore, context: ActorContext, actorId: string, messageId: string): boolean {
  const work = core.attached.crew?.work;
  if (!work || binding(core, actorId)) return false;
  const assistant = inspectGroupWake(core, context, actorId);
  return (
    assistant.managed &&
    assistant.provisioned &&
    !assistant.isDefault &&
    allows(core, context, actorId, "execution.queue") &&
    work.openForGroupMention(context, actorId, messageId)
  );
}
