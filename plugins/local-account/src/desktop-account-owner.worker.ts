/*
 * Serves the password upgrade and the server spaces from one worker, both built on the same owner
 * of the server database.
 */
import { localAccountPasswordUpgrade } from "@quillmoor/access-control/identity/logins/local-account-password-upgrade";
import { serverSpacesOwnerMethods } from "@quillmoor/access-control/spaces/server-spaces-owner-methods";
import { serveServerCoreOwner } from "@quillmoor/storage-node/owner-entry";

serveServerCoreOwner((owner) => ({
  methods: {
    upgradeLocalPassword: localAccountPasswordUpgrade(owner.database),
    ...serverSpacesOwnerMethods(owner).methods,
  },
}));
