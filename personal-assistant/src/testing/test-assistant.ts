import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { canonicalJson } from "@quillmoor/encoding/canonical-json";
import type { AssistantBotBinding } from "@quillmoor/identity-core/types";
import { MemoryFileStore } from "../memory/memory-file-store.ts";
import type { MemoryFactRow } from "../memory/memory-rows.ts";
import { loadProfile } from "../profile/profile.ts";

export const BINDING: AssistantBotBinding = {
  serverId: "server-1",
  botId: "bot-1",
  assignmentId: "assignment-1",
  owner: { kind: "human", id: "ann" },
};

/** A bot whose profile stands in a temporary folder, as a server directory would hold it. */
export class TestAssistant {
  readonly binding: AssistantBotBinding;
  /** The folder of all assistants. */
  readonly directory: string;
  readonly profile: string;

  constructor(test: { after(cleanUp: () => void): void }, binding = BINDING) {
    this.binding = binding;
    this.directory = mkdtempSync(join(tmpdir(), "assistant-"));
    test.after(() => rmSync(this.directory, { recursive: true }));
    this.profile = join(this.directory, "bots", binding.botId);
    this.write("profile.json", JSON.stringify(botProfile(binding)));
    this.openStore().initialize();
  }

  openStore(options?: { readOnly: boolean }): MemoryFileStore {
    return new MemoryFileStore(loadProfile(this.profile), options);
  }

  /** The facts that are there now, as somebody finds them who opens the memory. */
  facts(): MemoryFactRow[] {
    return this.openStore({ readOnly: true })
      .scan()
      .rows.filter((row) => row.deleted === 0);
  }

  read(name: string): string {
    return readFileSync(join(this.profile, name), "utf8");
  }

  /** Edits a file as a person does, past every lock. */
  write(name: string, content: string | Uint8Array): void {
    const path = join(this.profile, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
}

function botProfile(binding: AssistantBotBinding): object {
  return {
    layout: "bot-v1",
    botBinding: binding,
    schema: 1,
    assistantId: binding.botId,
    owner: canonicalJson([binding.owner.kind, binding.owner.id]),
    assistantName: "Helper",
    mode: "model",
    fixtureDelayMs: 0,
    memoryDefaultScope: "agent",
  };
}
