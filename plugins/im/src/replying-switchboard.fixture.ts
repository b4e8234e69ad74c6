// A process that runs the worker and sends replies. It tells of each one just before it goes out, and once it is settled.

import { incomingMessage } from "./testing/incoming-message.ts";
import { openSwitchboard } from "./testing/open-switchboard.ts";

const [path, run] = process.argv.slice(2) as [string, string];
const { owner } = await openSwitchboard(path);
const { call } = owner;
for (let count = 0; ; count += 1) {
  const id = `${run}-${count}`;
  await call.accept(incomingMessage(id));
  await call.patch(id, { state: "accepted", reply_mode: "tool", reply_expires_at: Date.now() + 3_600_000 });
  const { value: attempt } = await call.claimReply(id, "Hi");
  console.log(`sending ${id}`);
  await call.settleReply(id, attempt!.token, "delivered", null);
  console.log(`settled ${id}`);
}
