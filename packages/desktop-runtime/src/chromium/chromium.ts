import { join } from "node:path";
import { closeAll } from "@quillmoor/worker-owner/close-all";
import { BridgeChannels } from "../bridge-channels.ts";
import type { Rect } from "../contract/geometry.ts";
import type { RuntimeEvents } from "../contract/runtime.ts";
import type { WindowOptions } from "../contract/window.ts";
import { Emitter } from "../emitter.ts";
import { hasDisplay } from "../linux/programs.ts";
import { partitionDirectory } from "../partition-directory.ts";
import { EnginePartition } from "./partition.ts";
import { Theme } from "./theme.ts";
import { EngineWindow } from "./window.ts";

/** What the desktop has of the person's Chromium. */
export class Chromium extends Emitter<Pick<RuntimeEvents, "windowBlur">> {
  readonly bridge = new BridgeChannels();
  readonly #name: string;
  readonly #theme = new Theme();
  readonly #partitions = new Map<string, EnginePartition>();
  #profile: string | null = null;

  constructor(name: string) {
    super();
    this.#name = name;
  }

  /** The profile is ours: the main page's engine starts, and lasts as long as the desktop. */
  open(profile: string): void {
    this.#profile = profile;
    const main = this.partition();
    main.hold();
    main.engine().catch(() => {}); // The first `load` tells of it.
  }

  async close(): Promise<void> {
    await closeAll([...this.#partitions.values()].map((partition) => () => partition.end()));
  }

  partition(name?: string): EnginePartition {
    const place = partitionDirectory(name);
    const known = this.#partitions.get(place);
    if (known !== undefined) return known;
    if (this.#profile === null) throw new Error("There are no partitions before the profile is taken");
    const partition = new EnginePartition({
      directory: join(this.#profile, place),
      name: this.#name,
      headless: !hasDisplay() || place.startsWith("engine/browser-"),
      portBoundCookies: name === undefined,
    });
    this.#partitions.set(place, partition);
    return partition;
  }

  createWindow(options: WindowOptions): EngineWindow {
    const { partition, bridgeScript } = options;
    return new EngineWindow(options, {
      partition: partition as EnginePartition,
      bridge: bridgeScript === undefined ? null : { channels: this.bridge, script: bridgeScript },
      theme: this.#theme,
      blurred: () => this.emit("windowBlur"),
    });
  }

  async workAreas(): Promise<Rect[]> {
    const screens = await (await this.partition().engine()).screens();
    return screens
      .sort((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
      .map(({ availLeft: x, availTop: y, availWidth: width, availHeight: height }) => ({ x, y, width, height }));
  }

  setThemeSource(source: "system" | "light" | "dark"): void {
    this.#theme.setSource(source);
  }

  async ask(_question: object, _on?: object): Promise<{ response: number; checkboxChecked: boolean }> {
    throw new Error("This is still missing");
  }

  async writeClipboard(_item: object): Promise<void> {
    throw new Error("This is still missing");
  }
}
