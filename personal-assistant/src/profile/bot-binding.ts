/*
 * Turns an unknown value into a frozen bot binding with a fixed set of members, or throws an error
 * naming the part that is wrong. The comparison passes both of its sides through that same check,
 * so it compares checked copies and not the raw input.
 */
import { canonicalJson } from "@quillmoor/encoding/canonical-json";
import type { AssistantBotBinding } from "@quillmoor/identity-core/types";
import { isResourceId, membersOf } from "../values.ts";

export function botBinding(value: unknown): AssistantBotBinding {
  const binding = membersOf(value, ["serverId", "botId", "assignmentId", "owner"]);
  if (binding === null) throw new Error("Invalid Bot binding");
  const { serverId, botId, assignmentId } = binding;
  const owner = membersOf(binding.owner, ["kind", "id"]);
  // An owner that membersOf refuses has no kind here, so it fails with the same error as an
  // unknown kind.
  if (!isOwnerKind(owner?.kind)) throw new Error("Invalid Bot owner binding");
  return Object.freeze({
    serverId: opaqueIdentity(serverId, "Server ID"),
    botId: resourceId(botId, "Bot ID"),
    assignmentId: resourceId(assignmentId, "assignment ID"),
    owner: Object.freeze({ kind: owner.kind, id: opaqueIdentity(owner.id, "owner ID") }),
  });
}

/** Nothing moves to another assignment by itself. */
export function assertBotBinding(actual: unknown, expected: unknown): void {
  // Canonical JSON makes the order of members irrelevant.
  if (canonicalJson(botBinding(actual)) !== canonicalJson(botBinding(expected))) {
    throw new Error("Bot binding changed; explicit reassignment required");
  }
}

function isOwnerKind(value: unknown): value is AssistantBotBinding["owner"]["kind"] {
  return value === "human" || value === "project";
}

function resourceId(value: unknown, label: string): string {
  if (!isResourceId(value)) throw new Error(`Invalid ${label}`);
  return value;
}

function opaqueIdentity(value: unknown, label: string): string {
  // Allows 1 to 256 characters, none of them a space or a control character below it: "a b" is
  // refused.
  if (typeof value !== "string" || !/^[^\u0000-\u0020]{1,256}$/.test(value)) throw new Error(`Invalid ${label}`);
  return value;
}
