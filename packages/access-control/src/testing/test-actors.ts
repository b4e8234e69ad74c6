import type { ActorContext } from "@quillmoor/identity-core/types";
import type { TestClock } from "@quillmoor/storage-node/testing/server-database";
import type { ActorStore } from "../identity/actors/actor-store.ts";

const DAY = 86_400_000;

/** A person who has signed in for a day. The same name is the same person. */
export function signInHuman(actors: ActorStore, clock: TestClock, displayName: string): ActorContext {
  // A subject takes fewer characters than a name.
  const subject = Buffer.from(displayName).toString("hex");
  const expiresAt = clock.time + DAY;
  return actors.resolveHuman({ provider: "directory", subject, displayName, expiresAt })!;
}

/** A new session actor with a credential for a day. */
export function createBot(actors: ActorStore, clock: TestClock, displayName: string): ActorContext {
  const { id } = actors.createSession(displayName, "test");
  return actors.authenticateSession(actors.issueCredential(id, clock.time + DAY, "test").token)!;
}
