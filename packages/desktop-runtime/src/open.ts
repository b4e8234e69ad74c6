import manifest from "../package.json" with { type: "json" };
import { Chromium } from "./chromium/chromium.ts";
import type { Off } from "./contract/events.ts";
import type { DesktopRuntime, RuntimeEvents } from "./contract/runtime.ts";
import { keepFocus } from "./linux/keep-focus.ts";
import { LinuxSystem } from "./linux/linux-system.ts";

export interface OpenRuntime extends DesktopRuntime {
  /** Ends all engines and gives the profile back. The end of the process does the same. */
  close(): Promise<void>;
}

/** The runtime of the program with this name: the person's Chromium and their system. */
export async function openDesktopRuntime(name: string): Promise<OpenRuntime> {
  if (process.platform !== "linux") throw new Error("Quillmoor's desktop runs on Linux only");
  const system = await LinuxSystem.open(name);
  const chromium = new Chromium(name);
  return {
    version: manifest.version,
    applicationDataDirectory: system.applicationDataDirectory,
    bridge: chromium.bridge,
    power: system.power,
    on: <Name extends keyof RuntimeEvents>(event: Name, listener: RuntimeEvents[Name]): Off =>
      event === "windowBlur"
        ? chromium.on(event, listener as RuntimeEvents["windowBlur"])
        : system.on(event, listener as never),
    async takeProfile(directory, endpoint) {
      const taken = await system.takeProfile(directory, endpoint, () => chromium.isSeen);
      if (taken) chromium.open(directory);
      return taken;
    },
    partition: (name) => chromium.partition(name),
    createWindow: (options) => chromium.createWindow(options),
    keepFocus: (open) => keepFocus(name, open),
    workAreas: (partition) => chromium.workAreas(partition),
    setThemeSource: (source) => chromium.setThemeSource(source),
    ask: (question, on, withdrawn) => chromium.ask(question, on, withdrawn),
    writeClipboard: (item) => chromium.writeClipboard(item),
    prefersDark: () => system.prefersDark(),
    createTray: (icon) => system.createTray(icon),
    showError: (title, text) => system.showError(title, text),
    pickDirectory: (texts) => system.pickDirectory(texts),
    preferredLanguages: () => system.preferredLanguages(),
    openUrl: (url) => system.openUrl(url),
    openFile: (path) => system.openFile(path),
    registerScheme: (scheme) => system.registerScheme(scheme),
    async close() {
      await chromium.close();
      system.close();
    },
  };
}
