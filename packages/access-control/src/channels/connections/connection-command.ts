import { isText } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase, SqlRow } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import { plainError } from "../../ledger/fields.ts";
import { announceMessage } from "../../ledger/ledger-writes.ts";
import type { ChannelChange } from "../channel-records.ts";
import type { ChannelService } from "../communication-extension.ts";

/** The connection of those who name none, and of sources from before connections had names. */
export const LEGACY_CONNECTION = "legacy";

/** An outside conversation that mirrors a group, with the connection that owns it. */
export interface SourceRow extends SqlRow {
  readonly source: string;
  readonly channel_id: string;
  /** Drawn anew whenever a source comes into being. */
  readonly epoch: string;
  readonly incarnation: string;
  readonly active: number;
  /** 1 when the connection carries images. */
  readonly images: number;
  readonly connection_id: string;
}

/** One command of an outside messaging connection while it runs, inside its transaction. */
export class ConnectionCommand extends SqlAccess {
  readonly service: ChannelService;
  readonly params: Readonly<Record<string, unknown>>;
  readonly changes: ChannelChange[] = [];

  constructor(service: ChannelService, database: SqlDatabase, params: unknown) {
    super(database);
    this.service = service;
    this.params = Object(params);
  }

  /** The connection that speaks. Its name proves nothing by itself: only a trusted transport gets here. */
  get connectionId(): string {
    const id = this.params.connectionId ?? LEGACY_CONNECTION;
    if (typeof id !== "string" || !/^[a-z0-9][a-z0-9._:-]{0,127}$/.test(id)) {
      throw plainError("invalid_channel_connection");
    }
    return id;
  }

  source(name: string): SourceRow | undefined {
    return this.sql<SourceRow>(`
      SELECT mirror.*, coalesce(owner.connection_id, '${LEGACY_CONNECTION}') AS connection_id
      FROM actor_channel_sources AS mirror LEFT JOIN actor_channel_source_owners AS owner USING (source)
      WHERE mirror.source = ?`).get(name);
  }

  /** Refuses a connection whose run has ended: another one has begun, or it was deactivated. */
  currentRun(): { readonly connectionId: string; readonly incarnation: string } {
    const { connectionId } = this;
    const incarnation = validText(this.params.incarnation);
    const current = this.sql(
      "SELECT 1 FROM actor_channel_connections WHERE id = ? AND incarnation = ? AND active = 1",
    ).get(connectionId, incarnation);
    if (!current) throw plainError("channel_connection_retired");
    return { connectionId, incarnation };
  }

  /** The source that the command names, which the connection's current run serves. */
  currentSource(): SourceRow {
    const { connectionId, incarnation } = this.currentRun();
    const source = this.source(validText(this.params.source));
    const current =
      source?.active === 1 &&
      source.incarnation === incarnation &&
      source.connection_id === connectionId &&
      this.service.channels.isActive(source.channel_id);
    if (!current) throw plainError("channel_source_retired");
    return source;
  }

  /** Enters a message anew in the change log of its channel. */
  announce(messageId: string): void {
    announceMessage(this.database, messageId);
    const message = this.service.channels.storedMessage(messageId);
    if (message) this.note(message.channel_id);
  }

  note(channelId: string): void {
    this.changes.push({ channelId });
  }
}

export function validText(value: unknown, max = 512): string {
  if (!isText(value, { max, blank: false }) || value.includes("\0")) throw plainError("invalid_input");
  return value;
}
