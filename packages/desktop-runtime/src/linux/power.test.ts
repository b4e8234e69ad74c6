import assert from "node:assert/strict";
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { readPrefersDark } from "./portal.ts";
import { LinuxPower } from "./power.ts";
import { startBus, withoutBus } from "./private-bus.fixture.ts";
import { SessionBus } from "./session-bus.ts";

const root = temporaryDirectory({ after });

function setSupply(supplies: string, name: string, files: Record<string, string>): void {
  mkdirSync(join(supplies, name), { recursive: true });
  for (const [file, text] of Object.entries(files)) writeFileSync(join(supplies, name, file), `${text}\n`);
}

test("a discharging battery of the system, not of a mouse, is battery power, and a sleep is told once", async (t) => {
  const supplies = mkdtempSync(join(root, "supplies"));
  setSupply(supplies, "AC", { type: "Mains", online: "1" });
  setSupply(supplies, "mouse", { status: "Discharging", scope: "Device" });
  setSupply(supplies, "BAT0", { status: "Charging" });
  t.mock.timers.enable({ apis: ["setInterval"] });
  let lead = 1000;
  const power = await LinuxPower.open(supplies, () => lead);
  t.after(() => power.close());
  assert.equal(power.onBattery(), false);

  let resumed = 0;
  power.on("resume", () => resumed++);
  const changed = new Promise<void>((resolve) => power.on("sourceChange", resolve));
  setSupply(supplies, "BAT0", { status: "Discharging" });
  lead += 60_000;
  t.mock.timers.tick(10_000);
  await changed;
  assert.equal(power.onBattery(), true);
  lead += 10;
  t.mock.timers.tick(10_000);
  assert.equal(resumed, 1);
});

/** The desktop portal, as far as the desktop asks it. */
async function startPortal() {
  const bus = await SessionBus.connect();
  const inhibited: unknown[][] = [];
  const path = "/org/freedesktop/portal/desktop";
  bus.offer(path, "org.freedesktop.portal.Settings", {
    methods: { Read: (_group: string, name: string) => ["v", ["v", ["u", name === "color-scheme" ? 1 : 0]]] },
    properties: () => ({}),
  });
  bus.offer(path, "org.freedesktop.portal.Inhibit", {
    methods: {
      Inhibit: (...args: unknown[]) => {
        inhibited.push(args);
        return ["o", "/request/1"];
      },
    },
    properties: () => ({}),
  });
  await bus.requestName("org.freedesktop.portal.Desktop");
  return { bus, inhibited };
}

test("the desktop portal tells of dark colours and keeps the system awake", { skip: withoutBus }, async (t) => {
  const renewBus = await startBus(t);
  // A busy machine may need longer for the answer than the desktop's start would wait.
  t.mock.method(AbortSignal, "timeout", () => new AbortController().signal);
  assert.equal(await readPrefersDark(), false);
  const { bus, inhibited } = await startPortal();
  t.after(() => bus.close());
  assert.equal(await readPrefersDark(), true);

  const power = await LinuxPower.open(root);
  t.after(() => power.close());
  const id = power.startBlocker();
  assert.equal(power.isBlocking(id), true);
  while (inhibited.length === 0) await new Promise(setImmediate);
  assert.deepEqual(inhibited[0]?.slice(0, 2), ["", 4]);
  power.stopBlocker(id);
  assert.equal(power.isBlocking(id), false);

  t.mock.method(console, "warn", () => {});
  const lost = power.startBlocker();
  while (inhibited.length === 1) await new Promise(setImmediate);
  await renewBus();
  while (power.isBlocking(lost)) await new Promise(setImmediate);
});

test("without a portal, systemd keeps the system awake for as long as this process wants", async (t) => {
  const kept = { ...process.env };
  t.after(() => Object.assign(process.env, kept));
  const directory = mkdtempSync(join(root, "path"));
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${join(directory, "no-bus")}`;
  const power = await LinuxPower.open(root);
  t.after(() => power.close());

  const program = join(directory, "systemd-inhibit");
  // Ctrl+C in a terminal ends whoever leads no process group of its own.
  const start = `#!/bin/sh\nread -r _ _ _ _ group _ < /proc/$$/stat\n[ $group = $$ ] || exit\n`;
  writeFileSync(program, `${start}echo "$1 $4" > "${program}.log"; cat; echo ended >> "${program}.log"\n`);
  chmodSync(program, 0o755);
  process.env.PATH = `${directory}:${kept.PATH}`;
  const log = async (wanted: string) => {
    for (;;) {
      try {
        if (readFileSync(`${program}.log`, "utf8") === wanted) return;
      } catch {}
      await new Promise(setImmediate);
    }
  };
  const id = power.startBlocker();
  await log("--what=idle cat\n");
  assert.equal(power.isBlocking(id), true);
  power.stopBlocker(id);
  await log("--what=idle cat\nended\n");

  const warn = t.mock.method(console, "warn", () => {});
  process.env.PATH = directory;
  rmSync(program);
  for (let attempt = 1; attempt <= 2; attempt++) {
    const refused = power.startBlocker();
    while (power.isBlocking(refused)) await new Promise(setImmediate);
  }
  assert.equal(warn.mock.callCount(), 1);
});
