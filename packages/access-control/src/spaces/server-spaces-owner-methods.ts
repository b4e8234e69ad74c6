import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import type { ServerSpacesBootstrap, ServerSpacesProjection, ServerSpacesReply } from "./server-spaces-contract.ts";
import { type ServerSpacesDomain, serverSpacesDomain } from "./server-spaces-domain.ts";

/** The spaces as methods of a worker that owns the server database, on the worker's own connection. */
export function serverSpacesOwnerMethods({ database }: Pick<ServerDatabaseHandle, "database">) {
  let domain: ServerSpacesDomain | undefined;
  return {
    methods: {
      /** Only the first call's bootstrap counts. */
      serverSpacesOpen(bootstrap: ServerSpacesBootstrap = {}): { readonly projection: ServerSpacesProjection } {
        domain ??= serverSpacesDomain(database, bootstrap);
        return { projection: domain.projection() };
      },
      serverSpaces(message: unknown): ServerSpacesReply {
        if (!domain) throw new Error("Server spaces are not open");
        return domain.receive(message);
      },
    },
  };
}
