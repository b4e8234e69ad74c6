/*
 * Sets up spaces and crew traffic for tests by wrapping one collaboration fixture. The constructor
 * attaches the crew rules to the fixture's service and builds a space core on the same database
 * and clock, so spaces, messages and handed-over work all meet in one store. The remaining methods
 * fill in what a test does not care about, such as fresh idempotency keys, and hand back the ids
 * that later calls take.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CrewContact } from "../crews/crew-contact.ts";
import { attachCrewRules } from "../crews/crew-rules.ts";
import type { CrewWork } from "../crews/crew-work.ts";
import { SpaceCore } from "../spaces/space-core.ts";
import { openTestCollaboration, type TestCollaboration } from "./test-collaboration.ts";

/** People and bots in spaces, on a collaboration service with crew rules. */
export class TestCrew {
  readonly fixture: TestCollaboration;
  readonly contact: CrewContact;
  readonly work: CrewWork;
  readonly #spaces: SpaceCore;

  constructor(fixture: TestCollaboration) {
    const { service, database, actors, clock } = fixture;
    attachCrewRules(service, database, actors, clock.now);
    this.fixture = fixture;
    this.contact = service.crew;
    this.work = service.crewWork;
    this.#spaces = new SpaceCore(database, clock.now);
  }

  /** An open space, unless it is said to be closed. */
  space(name: string, owner: ActorContext, members: readonly ActorContext[], open = true): string {
    // The name is also the space's id, so the returned string is what leave expects as spaceId.
    this.#spaces.addSpace(name, name, owner.actorId, open);
    for (const { actorId } of members) this.#spaces.addMember(name, actorId, "member");
    return name;
  }

  /**
   * Deletes the row by SQL, past the space core; for someone who is not a member it deletes
   * nothing.
   */
  leave(spaceId: string, { actorId }: ActorContext): void {
    this.fixture.database
      .prepare("DELETE FROM collaboration_space_members WHERE space_id = ? AND actor_id = ?")
      .run(spaceId, actorId);
  }

  /** Writes directly, as any member does. */
  say(from: ActorContext, to: ActorContext, content: string, replyTo?: string): string {
    const idempotencyKey = crypto.randomUUID();
    // The replyTo key is left out altogether when no reply is meant, because spreading false adds
    // nothing.
    const body = { targetActorId: to.actorId, content, idempotencyKey, ...(replyTo !== undefined && { replyTo }) };
    return this.fixture.service.send(from, body).messageId!;
  }

  /** Hands work over as the serial writer does it: all of it or nothing. */
  dispatch(from: ActorContext, to: ActorContext, parentWorkId?: unknown, idempotencyKey: string = crypto.randomUUID()) {
    // The parent is typed unknown so that a test can also pass a malformed one to the service.
    const body = { targetActorId: to.actorId, content: "Do it", idempotencyKey, parentWorkId };
    return this.fixture.database.transaction(() => this.fixture.service.crewDispatch(from, body));
  }

  /** Says something under open work. */
  reply(from: ActorContext, to: ActorContext, workId: string, content: string, asks?: boolean): string {
    const body = { workId, targetActorId: to.actorId, content, idempotencyKey: crypto.randomUUID(), asks };
    return this.fixture.database.transaction(() => this.fixture.service.crewMessage(from, body)).messageId;
  }
}

export function openTestCrew(): TestCrew {
  return new TestCrew(openTestCollaboration());
}
