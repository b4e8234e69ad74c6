import type { ChannelCore } from "./channel-core.ts";
import { extendRunningTable } from "./running-tables.ts";

/**
 * The execution requests that took the messages as input, of those that the viewer made or is the target of. The
 * message ids come as a JSON list.
 */
export function messageRequests(
  core: ChannelCore,
  messageIds: string,
  viewerId: string,
): Map<string, { actorId: string; requestId: string }[]> {
  extendRunningTable(core.database, INPUT_INDEX, ENTER_NEW_INPUTS);
  const rows = core
    .sql<{ messageId: string; actorId: string; requestId: string }>(REQUESTS_OF_MESSAGES)
    .all(messageIds, viewerId);
  const requests = new Map<string, { actorId: string; requestId: string }[]>();
  for (const { messageId, ...request } of rows) {
    const earlier = requests.get(messageId);
    if (earlier) earlier.push(request);
    else requests.set(messageId, [request]);
  }
  return requests;
}

/** From a message to its inputs. */
const INPUT_INDEX = `
  CREATE TEMP TABLE IF NOT EXISTS indexed_inputs (input INTEGER PRIMARY KEY, message_id TEXT);
  CREATE INDEX IF NOT EXISTS temp.indexed_inputs_message ON indexed_inputs (message_id)`;

const ENTER_NEW_INPUTS = `
  INSERT INTO indexed_inputs (input, message_id)
  SELECT rowid, message_id FROM actor_execution_inputs
  WHERE rowid > (SELECT coalesce(max(input), 0) FROM indexed_inputs)`;

const REQUESTS_OF_MESSAGES = `
  SELECT indexed.message_id AS messageId, request.target_id AS actorId, request.id AS requestId
  FROM json_each(?1) AS page
  CROSS JOIN indexed_inputs AS indexed ON indexed.message_id = page.value
  CROSS JOIN actor_execution_inputs AS input ON input.rowid = indexed.input
  CROSS JOIN actor_execution_requests AS request ON request.id = input.request_id
  WHERE request.requester_id = ?2 OR request.target_id = ?2
  ORDER BY request.created_at, request.id`;
