import { dirname } from "node:path";
import { ActorStore } from "@quillmoor/access-control/identity/actors/actor-store";
import { type MembershipRole, MembershipStore } from "@quillmoor/access-control/identity/permissions/membership-store";
import { signInHuman } from "@quillmoor/access-control/testing/test-actors";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";

/** A real server directory in which one person has signed in. It goes when the test `context` ends. */
export function openServerDirectory(context: { after(cleanUp: () => void): void }) {
  const server = openTestServerFile(context);
  const members = new MembershipStore(server);
  const { actorId } = signInHuman(new ActorStore(server), server.clock, "Ann");
  return {
    directory: dirname(server.location),
    actorId,
    setRole: (role: MembershipRole, enabled = true) => members.setActor(actorId, role, enabled, "operator"),
  };
}
