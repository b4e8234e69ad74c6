// A process that opens the desktop's storage when it is told to, and can be killed meanwhile.
import { openDesktopClientStorage } from "./desktop-client-storage.ts";

process.on("message", () => openDesktopClientStorage(process.argv[2]!));
process.send!("ready");
