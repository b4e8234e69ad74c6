import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { ReleaseFeed } from "@quillmoor/stand-ins/release-feed";
import { DesktopUpdateCoordinator } from "./desktop-update-coordinator.ts";
import type { DesktopUpdateAction } from "./desktop-update-state.ts";
import { type CheckOutcome, UpdateModel } from "./update-model.fixture.ts";

const RUNS = Number(process.env.RUNS ?? 25);
const VERSIONS = { stable: ["1.0.0", "1.1.0", "1.2.0", "1.3.0"], beta: ["1.1.0-beta.1", "1.2.0-beta.1", "1.3.0"] };
const DOWNLOADS = [
  ["whole", null],
  ["whole", null],
  ["wrong digest", "checksum-mismatch"],
  ["one byte too many", "checksum-mismatch"],
  ["cut off", "download-failed"],
] as const;

const root = mkdtempSync(join(tmpdir(), "quillmoor-random-updates-"));
const feed = await ReleaseFeed.start();
after(async () => {
  await feed.close();
  rmSync(root, { recursive: true });
});

for (let seed = 1; seed <= RUNS; seed += 1) {
  test(`whatever happens at once, the updates stand as their rules say (${seed})`, { timeout: 20_000 }, async (t) => {
    let state = seed;
    const below = (count: number) => {
      state = (state * 48_271) % 2_147_483_647;
      return state % count;
    };
    const pick = <T>(values: readonly T[]) => values[below(values.length)] as T;

    const currentVersion = pick(["1.1.0", "1.1.0-beta.1"]);
    const model = new UpdateModel(currentVersion);
    const updatesDirectory = join(root, String(seed));
    const downloads = join(updatesDirectory, "downloads");
    const history: unknown[] = [currentVersion];

    // The network in the test's hands: a question to the feed waits here, a file at the feed.
    const asked: (() => void)[] = [];
    let underWay = 0;
    const send = globalThis.fetch;
    t.mock.method(globalThis, "fetch", async (url: string, init: RequestInit) => {
      if (!String(url).includes("/channels/")) return send(url, init);
      await new Promise<void>((resolve) => asked.push(resolve));
      underWay += 1;
      return send(url, init).finally(() => {
        underWay -= 1;
      });
    });
    let files = Promise.withResolvers<void>();
    feed.delay = (path) => path.startsWith("/files/") && files.promise;

    let installs = 0;
    let installer = Promise.withResolvers<"cancelled">();
    const options = {
      platform: "linux",
      mode: "in-place",
      disabledReason: null,
      currentVersion,
      updatesDirectory,
      releasesOrigin: feed.origin,
      allowHttpLoopback: true,
      openExternalUrl: async () => {},
      applyStagedInstall() {
        installs += 1;
        installer = Promise.withResolvers();
        return installer.promise;
      },
      onChange() {},
    } as const;
    const updates = new DesktopUpdateCoordinator(options);
    await updates.initialize();

    const actual = () => {
      const { phase, channel, available, stagedVersion, aheadOfChannelVersion, lastInstallFailedVersion, errorCode } =
        updates.getState();
      const names = readdirSync(downloads).filter((name) => !name.endsWith(".part") || phase !== "downloading");
      return {
        phase,
        channel,
        available: available?.version ?? null,
        staged: stagedVersion,
        ahead: aheadOfChannelVersion,
        failed: lastInstallFailedVersion,
        error: errorCode,
        asked: asked.length,
        underWay,
        installs,
        files: names.map((name) => readFileSync(join(downloads, name), "utf8")),
      };
    };
    const expected = () => {
      const { phase, channel, available, staged, ahead, failed, error, checks, installs, damaged } = model;
      const files = staged ? [damaged ? "damaged" : `Program ${staged}`] : [];
      return {
        phase,
        channel,
        available,
        staged,
        ahead,
        failed,
        error,
        asked: checks.length,
        underWay: 0,
        installs,
        files,
      };
    };
    const compare = async () => {
      const deadline = performance.now() + 5000;
      do await setImmediate();
      while (!isDeepStrictEqual(actual(), expected()) && performance.now() < deadline);
      assert.deepEqual(actual(), expected(), JSON.stringify(history));
    };

    const actions: [DesktopUpdateAction, () => void][] = [
      [{ type: "check", manual: true }, () => model.check(true)],
      [{ type: "check" }, () => model.check(false)],
      [{ type: "cancel-download" }, () => model.cancelDownload()],
      [{ type: "install" }, () => model.install()],
      [{ type: "set-channel", channel: "stable" }, () => model.setChannel("stable")],
      [{ type: "set-channel", channel: "beta" }, () => model.setChannel("beta")],
      ...Array(4).fill([{ type: "download" }, () => model.startDownload()]),
    ];
    const downloadAnswers: Promise<unknown>[] = [];
    const act = () => {
      // Up to three at the very same moment.
      for (let count = below(3); count >= 0; count -= 1) {
        const [action, inModel] = pick(actions);
        history.push(action);
        const answer = updates.invoke(action);
        if (action.type === "download") downloadAnswers.push(answer);
        inModel();
      }
      model.goOn();
    };
    const answerCheck = () => {
      const index = below(asked.length);
      const check = model.checks[index]!;
      const outcome: CheckOutcome = pick([
        "HTTP 500",
        "HTTP 404",
        ...VERSIONS[check.channel].map((version) => ({ version, revoked: below(8) ? [] : [pick(VERSIONS.stable)] })),
      ]);
      history.push([index, outcome]);
      feed.status = typeof outcome === "string" ? Number(outcome.slice(5)) : null;
      if (typeof outcome !== "string") {
        const { version, revoked: revokedVersions } = outcome;
        feed.publish(check.channel, version, `Program ${version}`, { revokedVersions });
      }
      model.answerCheck(check, outcome);
      asked.splice(index, 1)[0]!();
    };
    const endDownload = () => {
      const [delivery, error] = pick(DOWNLOADS);
      history.push(delivery);
      feed.status = null;
      feed.delivery = delivery;
      model.endDownload(error);
      files.resolve();
    };
    const endInstall = () => {
      const outcome = pick(["cancelled", "failed"] as const);
      history.push(outcome);
      model.endInstall(outcome);
      if (outcome === "cancelled") installer.resolve("cancelled");
      else installer.reject(new Error("No space left"));
    };
    const damage = () => {
      history.push("damage");
      model.damaged = true;
      for (const name of readdirSync(downloads)) writeFileSync(join(downloads, name), "damaged");
    };

    for (let step = 0; step < 40; step += 1) {
      const steps = [act];
      if (model.checks.length > 0) steps.push(answerCheck, answerCheck);
      if (model.download) steps.push(endDownload);
      if (model.installing) steps.push(endInstall);
      if (model.staged && !model.installing && !model.download && below(5) === 0) steps.push(damage);
      pick(steps)();
      // One that finds its file already there changes nothing that could be seen.
      if (!model.download) await Promise.all(downloadAnswers.splice(0));
      await compare();
      if (!model.download) files = Promise.withResolvers();
    }

    await updates.close();
    const restarted = new DesktopUpdateCoordinator(options);
    await restarted.initialize();
    const { channel, stagedVersion, lastInstallFailedVersion } = restarted.getState();
    const staged = model.damaged ? null : model.staged;
    assert.deepEqual(
      [channel, stagedVersion, lastInstallFailedVersion],
      [model.channel, staged, model.installing ? staged : null],
      JSON.stringify(history),
    );
    await restarted.close();
  });
}

test("actions at any moment leave whole files, and no update fails by itself", { timeout: 60_000 }, async () => {
  const turns = async (atMost: number) => {
    for (let count = Math.random() * atMost; count > 0; count -= 1) await setImmediate();
  };
  const pick = <T>(values: readonly T[]) => values[Math.floor(Math.random() * values.length)] as T;
  const program = (version: string) => `Program ${version}`.repeat(20_000);
  feed.status = null;
  feed.delivery = "whole";
  feed.delay = () => turns(30);
  const updatesDirectory = join(root, "any-moment");
  const downloads = join(updatesDirectory, "downloads");
  const failures = new Set<unknown>();
  const updates = new DesktopUpdateCoordinator({
    platform: "linux",
    mode: "in-place",
    disabledReason: null,
    currentVersion: "1.0.0",
    updatesDirectory,
    releasesOrigin: feed.origin,
    allowHttpLoopback: true,
    openExternalUrl: async () => {},
    async applyStagedInstall({ version, filePath }) {
      for (let look = 0; look < 3; look += 1) {
        assert.ok(readFileSync(filePath, "utf8") === program(version), `${version} isn't whole while it is installed`);
        await turns(20);
      }
      return "cancelled";
    },
    onChange: ({ errorCode, errorMessage }) => failures.add(errorCode === "invalid-manifest" ? null : errorMessage),
  });
  await updates.initialize();
  for (let round = 0; round < RUNS; round += 1) {
    const answers: Promise<unknown>[] = [];
    for (let count = 0; count < 40; count += 1) {
      const channel = pick(["stable", "beta"] as const);
      const version = pick(VERSIONS[channel]);
      // Sometimes the feed says nothing that could be understood.
      feed.publish(channel, version, program(version), Math.random() < 0.2 ? { notes: null } : {});
      const type = pick(["check", "download", "download", "install", "cancel-download", "set-channel"] as const);
      answers.push(updates.invoke({ type, channel, manual: true }));
      await turns(30);
    }
    await Promise.all(answers);
    const { stagedVersion, channel } = updates.getState();
    const files = readdirSync(downloads).map((name) => sha256Hex(readFileSync(join(downloads, name))));
    assert.deepEqual(files, stagedVersion ? [sha256Hex(program(stagedVersion))] : []);
    feed.publish(channel, "2.0.0", program("2.0.0"));
    assert.equal((await updates.invoke({ type: "check", manual: true })).available?.version, "2.0.0");
  }
  assert.deepEqual([...failures], [null]);
  await updates.close();
});
