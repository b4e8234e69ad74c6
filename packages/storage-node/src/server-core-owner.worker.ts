/*
 * Loading this module starts the owner's serving at once; it exports nothing.
 */
import { serveServerCoreOwner } from "./owner-entry.ts";

serveServerCoreOwner();
