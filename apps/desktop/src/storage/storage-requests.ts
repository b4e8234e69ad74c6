/*
 * Connects the page's storage channels to the stores over the client database. A request passes
 * its arguments on to a store and returns the store's result. For preferences, extension data and
 * connectors, a successful write also sends a change message to the page that asked, while a
 * conflict is told only in the result. Client resources go through a port and send no such
 * message.
 */
import { SqliteClientResources } from "@quillmoor/document-storage/client-resources";
import { SqlDocumentStore } from "@quillmoor/document-storage/sql-document-store";
import type { ManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";
import { createDesktopClientResourcePort } from "./desktop-client-resource-port.ts";
import { DesktopConnectorConfigurationStore } from "./desktop-connector-configuration-store.ts";

/** What the workbench page keeps here. Each store is made when the page first asks for it. */
export function registerStorageRequests(desktop: DesktopState): void {
  // Returns a getter that makes the store at its first call and hands out the same one afterwards.
  // The database is looked up at that first call too, so registering can come before
  // `clientDatabase` is set.
  const madeOnce = <Store>(make: (client: ManagedDatabase) => Store) => {
    let store: Store | undefined;
    // No page is there before the profile is open.
    return () => (store ??= make(desktop.clientDatabase!));
  };
  const documents = madeOnce(({ database }) => new SqlDocumentStore(nodeSqlDatabase(database)));
  const connectors = madeOnce((client) => new DesktopConnectorConfigurationStore(client));
  // The port gets the getter and not a store, so registering the requests doesn't yet touch the
  // database.
  const resources = createDesktopClientResourcePort(madeOnce((client) => new SqliteClientResources(client)));

  // This store belongs to the desktop and isn't made here; it has to be set before the page sends
  // its first request.
  register(desktop, "quillmoor:ui-preference-load", (_caller, key) => desktop.uiPreferences!.load(key));
  register(desktop, "quillmoor:ui-preference-compare-and-set", ({ page }, key, expectedRevision, valueJson) => {
    const result = desktop.uiPreferences!.compareAndSet(key, expectedRevision, valueJson);
    // Names the key but not the new value, so a listener that wants the value has to load it.
    // Sending on a conflict would announce a change that never happened.
    if (result.outcome === "updated") page.send("quillmoor:ui-preference-changed", result.record.key);
    return result;
  });

  register(desktop, "quillmoor:extension-data-read", (_caller, scope) => documents().read(scope));
  register(desktop, "quillmoor:extension-data-commit", ({ page }, scope, revision, version, value) => {
    // The scope, revision and version go on as the page sent them; checking them is left to the
    // store.
    const result = documents().compareAndSet(scope, revision, version, value);
    if (result.updated) page.send("quillmoor:extension-data-changed", scope);
    return result;
  });

  register(desktop, "quillmoor:connector-configuration-load", () => connectors().load());
  register(desktop, "quillmoor:connector-configuration-save", ({ page }, revision, value) => {
    const result = connectors().compareAndSet(revision, value);
    // There is a single configuration, so the message needs neither a key nor a value.
    if (result.updated) page.send("quillmoor:connector-configuration-changed");
    return result;
  });

  // Reads and commits address one resource by its whole key; the requests below work on a
  // namespace, or on a name within it.
  register(desktop, "quillmoor:client-resource-read", (_caller, key) => resources.read(key));
  register(desktop, "quillmoor:client-resource-commit", (_caller, key, revision, record) =>
    resources.compareAndSet(key, revision, record),
  );
  register(desktop, "quillmoor:client-resource-clear-remote", (_caller, namespace) =>
    resources.clearRemoteNamespace(namespace),
  );
  register(desktop, "quillmoor:client-resource-list-local", (_caller, namespace, name) =>
    resources.listLocalKeys(namespace, name),
  );
  register(desktop, "quillmoor:client-resource-clear-local", (_caller, namespace, name) =>
    resources.clearLocalResource(namespace, name),
  );
}
