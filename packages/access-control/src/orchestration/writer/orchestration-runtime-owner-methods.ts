import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import { orchestrationRuntimeDomain } from "./orchestration-runtime-domain.ts";

/** The storage as a method of the server-core worker, on the worker's own connection. */
export function orchestrationRuntimeOwnerMethods({ database, outcome }: ServerDatabaseHandle) {
  // Without the file's location: what knows it may open a second writer on the same file.
  const domain = orchestrationRuntimeDomain({ database, outcome });
  return {
    methods: {
      orchestrationRuntime: async (method: unknown, payload: unknown): Promise<unknown> =>
        domain.execute({ method, payload }),
    },
    close: (): Promise<void> => domain.close(),
  };
}
