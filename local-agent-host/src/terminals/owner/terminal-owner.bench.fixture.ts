// The plainest server of terminals: a connection names a program on its first line, gets its output in base64 lines,
// and types what it sends from then on.
import { writeSync } from "node:fs";
import { createServer } from "node:net";
import { replacePrivateFile } from "@quillmoor/private-files/private-files";
import { spawn } from "node-pty";
import type { NativeTerminal } from "../processes/native-terminal.ts";

const [journal, endpoint] = process.argv.slice(2) as [string, string];

const server = createServer((socket) => {
  socket.write("hello\n");
  socket.once("data", (line) => {
    const [program, ...args] = JSON.parse(line.toString());
    replacePrivateFile(journal, "{}");
    const terminal = spawn(program, args, {}) as NativeTerminal;
    socket.write("started\n");
    terminal.onData((text) => socket.write(`${Buffer.from(text).toString("base64")}\n`));
    terminal.onExit(() => socket.write("ended\n"));
    socket.on("data", (bytes) => writeSync(terminal.fd, bytes));
    socket.on("close", () => terminal.kill());
  });
});
server.listen(endpoint);
