import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { E2B_ORIGINS } from "../deployment.ts";

/** The workspaces that an installation of the system may come with. */
export const DELIVERY = {
  backend: "e2b",
  apiUrl: E2B_ORIGINS.api,
  sandboxUrl: E2B_ORIGINS.sandbox,
  capacity: { cpuMillis: 4000, memoryBytes: 8000 },
  lease: { timeoutMs: 60_000, renewEveryMs: 20_000, maxLifetimeMs: 3_600_000 },
  persistentWorkspaces: true,
  templates: [
    { id: "small", name: "Small", workspaceRoot: "/workspace", resources: { cpuMillis: 1000, memoryBytes: 2000 } },
    {
      id: "large",
      name: "Large",
      workspaceRoot: "/workspace",
      resources: { cpuMillis: 4000, memoryBytes: 8000 },
      python: "/usr/bin/python3",
      browser: { isolation: "chromium-sandbox" },
    },
  ],
} as const;

export const INSTALLED_KEY = "key-of-the-installation";

/** The same as the two files that the assets worker adopts. Gives the path of the first, which names the second. */
export function writeInstallation(directory: string, change: object = {}): string {
  const apiKeyFile = join(directory, "installed.key");
  const path = join(directory, "installed.json");
  writeFileSync(apiKeyFile, `${INSTALLED_KEY}\n`, { mode: 0o600 });
  writeFileSync(path, JSON.stringify({ schemaVersion: 1, ...DELIVERY, apiKeyFile, ...change }), { mode: 0o600 });
  return path;
}
