import { enableCompileCache } from "node:module";
import { fileURLToPath } from "node:url";

// Loading the sources takes half the time with it. Programs that are started from here read the variable.
process.env.NODE_COMPILE_CACHE ??= fileURLToPath(new URL("../node_modules/.cache/quillmoor-compiled", import.meta.url));
enableCompileCache(process.env.NODE_COMPILE_CACHE);
