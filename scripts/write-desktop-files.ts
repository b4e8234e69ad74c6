// Run as a thread of its own: the desktop loads meanwhile.
import { writeDesktopFiles } from "../stand-ins/src/desktop-files.ts";

writeDesktopFiles();
