import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import { CrewContact } from "./crew-contact.ts";
import { CrewWork } from "./crew-work.ts";

/** Gives a collaboration service beside the server database the rules of crews, for as long as it lives. */
export function attachCrewRules(
  collaboration: { attachCrew(contact: CrewContact, work: CrewWork): void },
  database: SqlDatabase,
  actors: ActorStore,
  now: () => number,
): void {
  const contact = new CrewContact(database, actors);
  collaboration.attachCrew(contact, new CrewWork(database, actors, contact, now));
}
