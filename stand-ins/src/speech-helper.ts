// The program that recognises speech on macOS. This one hears nothing: its utterance is the language that it was asked
// to listen for. Its microphones are ways to fail, and any other name of one is printed as it stands.
import { createInterface } from "node:readline";

const say = (event: object) => console.log(JSON.stringify(event));

let language = "";
let deaf = false;
createInterface(process.stdin).on("line", (line) => {
  const command = JSON.parse(line);
  if (deaf) return;
  if (command.type === "start") {
    language = command.language;
    say({ type: "status", phase: "listening", onDevice: "perhaps" });
    if (command.deviceId === "deaf") {
      deaf = true;
      process.on("SIGTERM", () => {});
    } else if (command.deviceId === "endless") process.stdout.write("x".repeat(2 << 20));
    else if (command.deviceId) console.log(command.deviceId);
  } else {
    if (command.type === "stop") {
      say({ type: "utterance", utteranceId: "1", sequence: 1, phase: "final", text: language });
      say({ type: "end" });
      say({ type: "level", level: 0 });
    }
    process.exit();
  }
});
