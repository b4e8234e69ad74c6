import { decodeBase64, encodeBase64Url, utf8Decode } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { AutomationError } from "../ledger/automation-error.ts";
import { automationFields, automationRecord, automationText } from "./automation.ts";
import type { AutomationCore } from "./automation-core.ts";
import { definition } from "./project-automations.ts";

export interface AutomationPage {
  readonly items: readonly unknown[];
  /** Continues the listing; null on its last page. */
  readonly nextCursor: string | null;
}

/** What a cursor continues, and for whom. */
interface Listing {
  readonly command: "list" | "runs";
  /** The project whose automations are listed, or the automation whose runs are. */
  readonly scope: string;
  readonly actor: string;
}

interface PageRow {
  readonly position: string;
  /** In bytes, as stored. */
  readonly size: number;
  readonly value: string;
}

const PAGE_BYTES = 24_576;

/** One page of a person's automations in a project, or of the runs of one of them. */
export function page(
  core: AutomationCore,
  actor: string,
  command: Listing["command"],
  body: Readonly<Record<string, unknown>>,
): AutomationPage {
  const scopeField = command === "list" ? "projectId" : "id";
  automationFields(body, [scopeField, "cursor", "limit"]);
  const listing: Listing = { command, scope: automationText(body[scopeField]), actor };
  if (command === "runs") definition(core, listing.scope, actor);
  const limit = body.limit ?? 20;
  if (!isWholeNumber(limit, 1, 100)) throw new AutomationError("invalid_automation_limit");
  let after = body.cursor === undefined ? "" : positionOf(body.cursor, listing);

  const items: unknown[] = [];
  let bytes = 0;
  for (const row of rowsAfter(core, listing, after)) {
    bytes += row.size;
    const isFull = items.length === limit || (items.length > 0 && bytes > PAGE_BYTES);
    if (isFull) return { items, nextCursor: encodeBase64Url(JSON.stringify({ ...listing, after })) };
    items.push(JSON.parse(row.value));
    after = row.position;
  }
  return { items, nextCursor: null };
}

/** Reads row by row, as far as the page goes. */
function rowsAfter(core: AutomationCore, { command, scope, actor }: Listing, after: string): Iterable<PageRow> {
  return command === "list"
    ? core.sql<PageRow>(AUTOMATIONS).iterate(scope, actor, after)
    : core.sql<PageRow>(RUNS).iterate(after, scope, scope);
}

const AUTOMATIONS = `
  SELECT id AS position, octet_length(value) AS size, value
  FROM project_automations
  WHERE project_id = ? AND actor_id = ? AND deleted = 0 AND id > ?
  ORDER BY id`;

// The keys of an automation's runs begin with its id and a colon, and a semicolon is the character after that: so the
// rows lie side by side in the primary key. Results have no bound, and one of megabytes isn't even read.
const RUNS = `
  SELECT key AS position, octet_length(value) AS size,
    CASE WHEN octet_length(value) <= 20480 THEN value ELSE json_object(
      'key', key, 'automationId', automation_id, 'revision', revision, 'occurrenceId', occurrence_id,
      'state', state, 'at', at, 'result', json_object('truncated', json('true'), 'reason', 'output_exceeds_page_limit')
    ) END AS value
  FROM automation_runs
  WHERE key > max(?, ? || ':') AND key < ? || ';'
  ORDER BY key`;

/** Refuses a cursor that another listing gave out, or this one to somebody else. */
function positionOf(cursor: unknown, { command, scope, actor }: Listing): string {
  try {
    const text = utf8Decode(decodeBase64(automationText(cursor, 2048)));
    const issued = automationRecord(JSON.parse(text));
    const isOwn = issued.command === command && issued.scope === scope && issued.actor === actor;
    if (isOwn) return automationText(issued.after);
  } catch {
    // Whatever is wrong with it, it is no cursor.
  }
  throw new AutomationError("invalid_automation_cursor");
}
