import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Power, PowerEvents } from "../contract/power.ts";
import { Emitter } from "../emitter.ts";
import { inhibitSuspend } from "./portal.ts";

const LOOK_MS = 10_000;

/** More than the clocks drift apart, or are set right, while the system is awake. */
const ASLEEP_MS = 5000;

const REASON = "Quillmoor is at work";

export class LinuxPower extends Emitter<PowerEvents> implements Power {
  readonly #supplies: string;
  readonly #clockLead: () => number;
  /** What ends each blocker, once it is there. */
  readonly #blockers = new Map<number, Promise<() => void>>();
  readonly #timer: NodeJS.Timeout;
  #lastBlocker = 0;
  /** Whoever wants the system awake tries again and again. */
  #hasWarned = false;
  #battery = false;
  #lead: number;

  /** `clockLead` is how far the wall clock is ahead of the one that stands still while the system sleeps. */
  static async open(
    supplies = "/sys/class/power_supply",
    clockLead = () => Date.now() - performance.now(),
  ): Promise<LinuxPower> {
    const power = new LinuxPower(supplies, clockLead);
    power.#battery = await runsOnBattery(supplies);
    return power;
  }

  private constructor(supplies: string, clockLead: () => number) {
    super();
    this.#supplies = supplies;
    this.#clockLead = clockLead;
    this.#lead = clockLead();
    this.#timer = setInterval(() => void this.#look(), LOOK_MS).unref();
  }

  onBattery(): boolean {
    return this.#battery;
  }

  startBlocker(): number {
    const id = ++this.#lastBlocker;
    const lost = (error: Error) => {
      // One that was stopped ends too.
      if (!this.#blockers.delete(id) || this.#hasWarned) return;
      this.#hasWarned = true;
      console.warn(`This computer may fall asleep while Quillmoor is at work: ${error.message}`);
    };
    const blocker = block(lost);
    this.#blockers.set(id, blocker);
    blocker.catch(lost);
    return id;
  }

  isBlocking(id: number): boolean {
    return this.#blockers.has(id);
  }

  stopBlocker(id: number): void {
    this.#blockers
      .get(id)
      ?.then((end) => end())
      .catch(() => {});
    this.#blockers.delete(id);
  }

  close(): void {
    clearInterval(this.#timer);
    for (const id of this.#blockers.keys()) this.stopBlocker(id);
  }

  async #look(): Promise<void> {
    const lead = this.#clockLead();
    const slept = lead - this.#lead > ASLEEP_MS;
    this.#lead = lead;
    if (slept) this.emit("resume");
    const battery = await runsOnBattery(this.#supplies);
    if (battery === this.#battery) return;
    this.#battery = battery;
    this.emit("sourceChange");
  }
}

async function runsOnBattery(supplies: string): Promise<boolean> {
  const names = await readdir(supplies).catch(() => []);
  const discharging = await Promise.all(names.map((name) => isDischarging(join(supplies, name))));
  return discharging.includes(true);
}

async function isDischarging(supply: string): Promise<boolean> {
  // A mouse has a battery too; its scope is "Device". Supplies may go while they are read.
  const [status, scope] = await Promise.all(
    ["status", "scope"].map((file) => readFile(join(supply, file), "utf8").catch(() => "")),
  );
  return status?.trim() === "Discharging" && scope?.trim() !== "Device";
}

/** Keeps the system awake while the screen may sleep, until the returned function is called or this process ends. */
async function block(lost: (error: Error) => void): Promise<() => void> {
  try {
    return await inhibitSuspend(REASON, lost);
  } catch {
    return inhibitIdle(lost);
  }
}

/** Never `--what=sleep`: that would refuse the person's own wish, too. */
async function inhibitIdle(lost: (error: Error) => void): Promise<() => void> {
  const child = spawn("systemd-inhibit", ["--what=idle", "--who=Quillmoor", `--why=${REASON}`, "cat"], {
    stdio: ["pipe", "ignore", "ignore"],
    // Who presses Ctrl+C in a terminal may still decide to let the work go on.
    detached: true,
  });
  child.once("exit", (code) => lost(new Error(`systemd-inhibit has ended (${code})`)));
  await once(child, "spawn");
  child.unref();
  // `cat` ends with this pipe, and the pipe with this process.
  return () => child.stdin.end();
}
