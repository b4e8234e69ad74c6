import { isRecord } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase, SqlRow } from "@quillmoor/sql/contract";
import { requireSynchronous } from "@quillmoor/sql/synchronous";
import type { PersonalReadGuard } from "../assistants/owner-reads.ts";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import type { ChannelSyncPacket, ChannelSyncRequest, OutsideSender, PresentationScope } from "./channel-records.ts";
import type { NativeChannels } from "./native-channels.ts";

/**
 * What a deployment adds to channels and communication. Every member is optional, and without it the system does
 * what it does without an extension. Hooks answer synchronously: most of them run inside a command's transaction.
 */
export interface CommunicationExtension {
  readonly groupCreateOptions?: readonly GroupCreateOption[] | undefined;

  /** Takes a channel sync command over, inside its transaction. */
  synchronize?(
    service: ChannelService,
    database: SqlDatabase,
    request: ChannelSyncRequest,
  ): ChannelSyncPacket | false | undefined;
  /** Takes a channel sync request over before it reaches the storage. */
  synchronizeOwner?(
    collaboration: ChannelService,
    request: ChannelSyncRequest,
  ): { readonly result: unknown } | undefined;
  /** Decides whether a queued message may still go out; any answer but undefined decides, and only true allows. */
  deliveryAllowed?(service: ChannelService, database: SqlDatabase, row: SqlRow): unknown;
  /** Values that also tell two arrivals under one id apart. */
  fingerprint?(arrival: unknown): readonly unknown[] | null | undefined;
  arrival?(
    service: ChannelService,
    database: SqlDatabase,
    arrival: unknown,
    sourceRow: SqlRow,
    messageId: string,
  ): unknown;
  replyTarget?(database: SqlDatabase, messageId: string): unknown;
  outboundMentions?(
    service: ChannelService,
    database: SqlDatabase,
    row: SqlRow,
    mentions: readonly unknown[],
  ): readonly unknown[] | undefined;
  outboundPresentation?(
    service: ChannelService,
    database: SqlDatabase,
    row: SqlRow,
  ): { readonly role?: unknown; readonly format?: unknown } | undefined;

  /** Takes a communication method over, inside its transaction. */
  command?(
    service: ChannelService,
    database: SqlDatabase,
    assistants: object,
    context: ActorContext,
    method: string,
    params: unknown,
  ): { readonly result: unknown; readonly personalReadGuard?: PersonalReadGuard | undefined } | false | undefined;
  groupCreated?(
    service: ChannelService,
    database: SqlDatabase,
    context: ActorContext,
    channelId: string,
    input: {
      readonly title: string;
      readonly members: readonly string[];
      readonly options: Readonly<Record<string, boolean>>;
    },
  ): unknown;
  /** Hears of a change to a group before it is applied, the first time its key is used; a failure refuses it. */
  groupMutation?(
    collaboration: ChannelService,
    database: SqlDatabase,
    context: ActorContext,
    channelId: string,
    key: string,
    mutation: GroupMutation,
  ): unknown;
  mentionDelivery?(collaboration: ChannelService, database: SqlDatabase, channelId: string, actorId: string): unknown;
  /** Whether an outside connection takes files; only true does. */
  channelFiles?(source: string): unknown;
  /** Hears of a message in a group; with a target, true says that the extension has woken it. */
  nativeMessage?(
    collaboration: ChannelService,
    database: SqlDatabase,
    context: ActorContext,
    channelId: string,
    messageId: string,
    body: string,
    target?: string,
  ): unknown;
  groupDisplayTitle?(
    collaboration: ChannelService,
    database: SqlDatabase,
    channelId: string,
  ): string | null | undefined;
  avatar?(
    collaboration: ChannelService,
    database: SqlDatabase,
    subject: { readonly actorId: string } | OutsideSender,
    scope: PresentationScope,
  ): unknown;
  /** The id of the human actor who is known to be this outside sender. */
  senderHuman?(
    collaboration: ChannelService,
    database: SqlDatabase,
    subject: OutsideSender,
    scope: PresentationScope,
  ): unknown;
}

/**
 * The collaboration service, as far as channels know it. Hooks get the whole of it: one that needs more declares its
 * parameter as `Collaboration`.
 */
export interface ChannelService {
  readonly actors: ActorStore;
  readonly channels: NativeChannels;
}

type GroupMutation =
  | { readonly kind: "member"; readonly actorId: string; readonly present: boolean }
  | { readonly kind: "name"; readonly name: string };

export interface GroupCreateOption {
  readonly id: string;
  readonly label: MessageDescriptor;
  readonly description?: MessageDescriptor | undefined;
  readonly defaultSelected: boolean;
}

/** A text that the pages translate. */
export interface MessageDescriptor {
  readonly id: string;
  readonly defaultMessage: string;
}

type HookName = Exclude<keyof CommunicationExtension, "groupCreateOptions">;
type Hook<Name extends HookName> = NonNullable<CommunicationExtension[Name]>;

let installed: CommunicationExtension | undefined;
let installedModule: string | undefined;

/** Installs the extension of this thread. `moduleUrl` lets the workers that this thread starts load it too. */
export function installCommunicationExtension(extension: CommunicationExtension, moduleUrl?: string): void {
  if (installed && installed !== extension) throw new Error("Communication extension already installed");
  validateGroupCreateOptions(extension.groupCreateOptions);
  installed = extension;
  installedModule = moduleUrl;
}

/** Loads a module and installs the extension that it exports. */
export async function loadCommunicationExtension(moduleUrl: string): Promise<void> {
  const module: { communicationExtension?: CommunicationExtension } = await import(moduleUrl);
  if (!module.communicationExtension) throw new Error("Communication extension module exports no extension");
  installCommunicationExtension(module.communicationExtension);
}

export function communicationExtension(): CommunicationExtension | undefined {
  return installed;
}

export function communicationExtensionModule(): string | undefined {
  return installedModule;
}

/**
 * The answer of the installed extension's hook, or undefined without one. A hook that answers later has left work
 * running outside the command's transaction, so a promise is taken for the hook's failure and never for its answer.
 */
export function callExtensionHook<Name extends HookName>(
  name: Name,
  ...parameters: Parameters<Hook<Name>>
): ReturnType<Hook<Name>> | undefined {
  const extension = installed as
    | Record<Name, ((...values: unknown[]) => ReturnType<Hook<Name>>) | undefined>
    | undefined;
  const answer = extension?.[name]?.(...parameters);
  return requireSynchronous(answer, () => new Error(`Communication extension hook ${name} must be synchronous`));
}

export function groupCreateOptions(): readonly GroupCreateOption[] {
  return installed?.groupCreateOptions ?? [];
}

export function validateGroupCreateOptions(options: unknown): void {
  if (options === undefined) return;
  const valid =
    Array.isArray(options) &&
    options.length <= 8 &&
    options.every(isGroupCreateOption) &&
    new Set(options.map((option) => option.id)).size === options.length;
  if (!valid) throw new Error("Invalid group creation options");
}

/** Says for every declared option whether a group create request selected it; fails on anything undeclared. */
export function groupCreateOptionValues(value: unknown): Record<string, boolean> {
  const selected = value === undefined ? {} : value;
  if (!isRecord(selected)) throw new Error("invalid_input");
  const declared = groupCreateOptions().map((option) => option.id);
  const entries = new Map(Object.entries(selected));
  for (const [id, chosen] of entries) {
    if (!declared.includes(id) || typeof chosen !== "boolean") throw new Error("invalid_input");
  }
  return Object.fromEntries(declared.map((id) => [id, entries.get(id) === true]));
}

function isGroupCreateOption(value: unknown): value is GroupCreateOption {
  const option = value as Partial<GroupCreateOption> | null | undefined;
  return (
    typeof option?.id === "string" &&
    /^[a-z][a-z0-9-]{0,31}$/.test(option.id) &&
    isMessageDescriptor(option.label) &&
    (option.description === undefined || isMessageDescriptor(option.description)) &&
    typeof option.defaultSelected === "boolean"
  );
}

function isMessageDescriptor(value: unknown): value is MessageDescriptor {
  const descriptor = value as Partial<MessageDescriptor> | null | undefined;
  return (
    typeof descriptor?.id === "string" &&
    /^[\w.-]{1,128}$/.test(descriptor.id) &&
    typeof descriptor.defaultMessage === "string" &&
    descriptor.defaultMessage.length >= 1 &&
    descriptor.defaultMessage.length <= 512
  );
}
