import { appendFileSync, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { HumanLogin } from "@quillmoor/access-control/identity/logins/human-accounts";
import { parsePrincipal } from "@quillmoor/identity-core/principal";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { NetworkSide } from "../network-side.ts";

const DAY = 86_400_000;

/** People and bots who are all in one group, and may all write to each other. */
export interface Crowd {
  /** Of the first human, who owns the group. */
  readonly login: HumanLogin;
  readonly humans: readonly ActorContext[];
  readonly bots: readonly ActorContext[];
  readonly groupId: string;
}

export async function gatherCrowd(network: NetworkSide, size: number): Promise<Crowd> {
  const { actors, collaboration } = network;
  const [logins, bots]: [HumanLogin[], ActorContext[]] = [[], []];
  const expiresAt = Date.now() + DAY;
  for (let index = 0; index < size; index += 1) {
    const person = { provider: "directory", subject: `person-${index}`, displayName: `Person ${index}`, expiresAt };
    const login = await network.signIn(parsePrincipal(person));
    const bot = await network.administer(login, (core, fence) => core.createSession(fence, `Bot ${index}`, "crowd"));
    const { token } = await network.administer(login, (core, fence) =>
      core.issueCredential(fence, bot.id, expiresAt, "crowd"),
    );
    await collaboration.bind(bot.id, `thread-${index}`, 0, () => {});
    logins.push(login);
    bots.push(actors.authenticateSession(token)!);
  }
  const login = logins[0]!;
  const humans = logins.map(({ context }) => context);
  for (const { actorId: humanId } of humans) {
    for (const { actorId: botId } of bots) {
      await network.setGrant(login, humanId, botId, "message.send", true);
      await network.setGrant(login, humanId, botId, "execution.queue", true);
      await network.setGrant(login, botId, humanId, "message.send", true);
    }
  }
  const [owner, ...others] = [...humans, ...bots];
  const group = await collaboration.communicate(owner!, "quillmoor/channels/group/create", {
    title: "Everybody",
    memberActorIds: others.map(({ actorId }) => actorId),
    clientRequestId: "everybody",
  });
  return { login, humans, bots, groupId: (group as { id: string }).id };
}

/** What a sender was told that the server has accepted. The text of a message is its key. */
export interface Receipt {
  readonly key: string;
  readonly messageId: string;
}

export function keepReceipt(directory: string, receipt: Receipt): void {
  appendFileSync(receiptsOf(directory), `${JSON.stringify(receipt)}\n`);
}

export function readReceipts(directory: string): Receipt[] {
  const path = receiptsOf(directory);
  if (!existsSync(path)) return [];
  const lines = readFileSync(path, "utf8").split("\n").slice(0, -1);
  return lines.map((line) => JSON.parse(line));
}

function receiptsOf(directory: string): string {
  return join(directory, "receipts.jsonl");
}
