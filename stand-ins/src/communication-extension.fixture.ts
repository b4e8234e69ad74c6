// What a test has happen inside the worker that runs the communication commands.
import type { CommunicationExtension } from "@quillmoor/access-control/channels/communication-extension";
import type { Collaboration } from "@quillmoor/access-control/collaboration/collaboration";

export const communicationExtension: CommunicationExtension = {
  command(service: Collaboration, _database, _assistants, context, method, params) {
    if (method === "test/end-worker") process.exit();
    if (method !== "test/send-and-be-killed") return undefined;
    service.send(context, params);
    process.kill(process.pid, "SIGKILL");
    throw new Error("Still alive");
  },
};
