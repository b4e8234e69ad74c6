// A program that owns a server directory and fails where a test wants it to.
import { serveServerCoreOwner } from "./owner-entry.ts";

serveServerCoreOwner(({ database }, { failsToStart, failsToClose }) => {
  if (failsToStart) throw new Error("The domains can't start");
  const ledger = database.prepare("SELECT name FROM schema_migrations ORDER BY version");
  return {
    methods: { migrationNames: () => ledger.all().map(({ name }) => name) },
    close() {
      if (failsToClose) throw new Error("The domains can't close");
    },
  };
});
