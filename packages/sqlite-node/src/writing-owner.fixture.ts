// A process of its own that opens a store and writes to it.
import { openConnection } from "./connection.ts";

const [path, sql] = process.argv.slice(2) as [string, string];
openConnection(path).exec(sql);
