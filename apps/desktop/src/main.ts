import { join } from "node:path";
import { startDesktop } from "./start-up/start-desktop.ts";

await startDesktop(join(import.meta.dirname, "../../../dist"));
