import { randomUUID } from "@quillmoor/encoding/digests";
import { plainError } from "../../ledger/fields.ts";
import { type ConnectionCommand, LEGACY_CONNECTION, validText } from "./connection-command.ts";

const MAX_BINDINGS = 256;

/** An outside conversation and the group that it mirrors. */
interface SourceBinding {
  readonly source: string;
  readonly channelId: string;
}

/**
 * Begins a new run of a connection, which serves exactly the sources listed. What an earlier run was sending has an
 * unknown fate from now on and is never sent again.
 */
export function configure(command: ConnectionCommand): void {
  const { connectionId, params } = command;
  const incarnation = validText(params.incarnation);
  const bindings = requestedBindings(command);
  const open = command
    .sql<{ messageId: string }>(`
      SELECT message_id AS messageId FROM actor_channel_outbox
      WHERE state IN ('queued', 'sending') AND source IN (${OWNED_SOURCES})`)
    .all(connectionId);

  command.sql(FORGET_DELIVERIES).run(connectionId);
  const unattributed = command.sql<{ messageId: string }>(FORGET_ATTRIBUTIONS).all(connectionId);
  command.sql(`UPDATE actor_channel_sources SET active = 0 WHERE source IN (${OWNED_SOURCES})`).run(connectionId);
  command
    .sql(`
      INSERT INTO actor_channel_connections (id, incarnation, active) VALUES (?, ?, 1)
      ON CONFLICT (id) DO UPDATE SET incarnation = excluded.incarnation, active = 1`)
    .run(connectionId, incarnation);
  for (const binding of bindings) {
    if (command.service.channels.isActive(binding.channelId)) activate(command, binding, incarnation);
  }
  command.sql(REJECT_UNSERVED).run(connectionId);
  const changed = new Set([...open, ...unattributed].map(({ messageId }) => messageId));
  for (const messageId of changed) command.announce(messageId);
}

/** Adds one source to the current run. */
export function addSource(command: ConnectionCommand): void {
  if (command.params.connectionId === undefined) startLegacyRun(command);
  const { incarnation } = command.currentRun();
  const binding = requestedBinding(command, command.params.binding);
  if (!command.service.channels.isActive(binding.channelId)) throw plainError("channel_dissolved");
  assertUnclaimed(command, binding);
  activate(command, binding, incarnation);
}

/** Ends a source for good. The message that told the connection so may be named: it has arrived. */
export function retireSource(command: ConnectionCommand): void {
  const { params } = command;
  const source = command.source(validText(params.source));
  if (!source) return;
  const { source: name, channel_id, epoch } = source;
  const { incarnation = source.incarnation } = params;
  if (source.connection_id !== command.connectionId || source.incarnation !== incarnation) {
    throw plainError("channel_source_retired");
  }
  command
    .sql("UPDATE actor_channel_outbox SET state = 'rejected' WHERE state IN ('queued', 'sending') AND source = ?")
    .run(name);
  if (params.messageId !== undefined) {
    command
      .sql(
        "UPDATE actor_channel_outbox SET state = 'delivered' WHERE message_id = ? AND source = ? AND source_epoch = ?",
      )
      .run(validText(params.messageId), name, epoch);
  }
  if (command.service.channels.isActive(channel_id)) {
    // Not left to the foreign key, which only some connections to the database enforce.
    command.sql("DELETE FROM actor_channel_source_owners WHERE source = ?").run(name);
    command.sql("DELETE FROM actor_channel_sources WHERE source = ?").run(name);
  } else {
    command.sql("UPDATE actor_channel_sources SET active = 0 WHERE source = ?").run(name);
  }
  command.note(channel_id);
}

/** Ends a run. Its deliveries keep their states until the next one begins. */
export function deactivate(command: ConnectionCommand): void {
  const { connectionId } = command;
  const incarnation = validText(command.params.incarnation);
  command
    .sql("UPDATE actor_channel_connections SET active = 0 WHERE id = ? AND incarnation = ?")
    .run(connectionId, incarnation);
  command
    .sql(`UPDATE actor_channel_sources SET active = 0 WHERE source IN (${OWNED_SOURCES}) AND incarnation = ?`)
    .run(connectionId, incarnation);
}

function requestedBindings(command: ConnectionCommand): SourceBinding[] {
  const { bindings } = command.params;
  if (!Array.isArray(bindings) || bindings.length > MAX_BINDINGS) throw plainError("invalid_input");
  const sources = new Set<string>();
  const channelIds = new Set<string>();
  return bindings.map((value) => {
    const binding = requestedBinding(command, value);
    if (sources.has(binding.source) || channelIds.has(binding.channelId)) throw plainError("invalid_channel_binding");
    sources.add(binding.source);
    channelIds.add(binding.channelId);
    assertUnclaimed(command, binding);
    return binding;
  });
}

function requestedBinding({ service }: ConnectionCommand, value: unknown): SourceBinding {
  const { source, channelId } = Object(value);
  const binding = { source: validText(source), channelId: validText(channelId) };
  if (service.channels.channel(binding.channelId)?.peerId !== null) throw plainError("invalid_channel_binding");
  return binding;
}

/** A source stays with the connection and the group that it began with. */
function assertUnclaimed(command: ConnectionCommand, { source, channelId }: SourceBinding): void {
  const known = command.source(source);
  if (!known) return;
  if (known.connection_id !== command.connectionId) throw plainError("channel_connection_conflict");
  if (known.channel_id !== channelId) throw plainError("channel_binding_conflict");
}

/** Connections from before they had names begin with their first source. */
function startLegacyRun(command: ConnectionCommand): void {
  command
    .sql("INSERT INTO actor_channel_connections (id, incarnation, active) VALUES (?, ?, 1) ON CONFLICT DO NOTHING")
    .run(LEGACY_CONNECTION, validText(command.params.incarnation));
}

/** A second source for one group fails: nothing may replace the first one, which would take its owner along. */
function activate(command: ConnectionCommand, { source, channelId }: SourceBinding, incarnation: string): void {
  command
    .sql(`
      INSERT INTO actor_channel_sources (source, channel_id, epoch, incarnation, active, images)
      VALUES (?, ?, ?, ?, 1, ?)
      ON CONFLICT (source) DO UPDATE SET active = 1, incarnation = excluded.incarnation, images = excluded.images`)
    .run(source, channelId, randomUUID(), incarnation, command.params.images === true ? 1 : 0);
  command
    .sql("INSERT INTO actor_channel_source_owners (source, connection_id) VALUES (?, ?) ON CONFLICT DO NOTHING")
    .run(source, command.connectionId);
}

const OWNED_SOURCES = `
  SELECT mirror.source
  FROM actor_channel_sources AS mirror LEFT JOIN actor_channel_source_owners AS owner USING (source)
  WHERE coalesce(owner.connection_id, '${LEGACY_CONNECTION}') = ?1`;

const FORGET_DELIVERIES = `
  UPDATE actor_channel_outbox SET state = 'unknown' WHERE state = 'sending' AND source IN (${OWNED_SOURCES})`;

// The attribution stands behind the image's bytes. SQLite knows its length without reading them.
const FORGET_ATTRIBUTIONS = `
  UPDATE actor_channel_images AS image SET attribution = 'unknown'
  WHERE CASE octet_length(attribution) WHEN 7 THEN attribution = 'sending' END
    AND (image.source IN (${OWNED_SOURCES}) OR EXISTS (
      SELECT 1 FROM actor_channel_outbox AS outbox
      WHERE outbox.message_id = image.message_id AND outbox.source IN (${OWNED_SOURCES})))
  RETURNING message_id AS messageId`;

const REJECT_UNSERVED = `
  UPDATE actor_channel_outbox SET state = 'rejected'
  WHERE state = 'queued' AND source IN (${OWNED_SOURCES} AND mirror.active = 0)`;
