/*
 * Puts the update service through random sequences of requests, feed answers, downloads and
 * installs. The first group is repeatable: a seed picks each step, the same step is applied to the
 * service and to a simple model, and the two must come to agree before the next step. Feed answers
 * and files are held back until a step releases them, so the test decides their order. The last
 * test instead lets real timing vary, and checks that files stay whole and that no unexpected
 * error turns up.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { DesktopUpdateAction } from "./desktop-update-state.ts";
import { type CheckOutcome, UpdateModel } from "./update-model.fixture.ts";
import { openUpdates } from "./updates.fixture.ts";

/**
 * Relative to a running 1.1.0, the stable list has an older version, the same one and newer ones.
 * 1.3.0 is in both channels.
 */
const VERSIONS = { stable: ["1.0.0", "1.1.0", "1.2.0", "1.3.0"], beta: ["1.1.0-beta.1", "1.2.0-beta.1", "1.3.0"] };
/** Only a fault takes so long, on however busy a machine. */
const PATIENCE_MS = 60_000;
/**
 * How the feed delivers a file, and the error code that must follow. "whole" is there twice, so
 * two downloads in five succeed.
 */
const DOWNLOADS = [
  ["whole", null],
  ["whole", null],
  ["wrong digest", "checksum-mismatch"],
  ["one byte too many", "checksum-mismatch"],
  ["cut off", "download-failed"],
] as const;

for (let seed = 1; seed <= 25; seed += 1) {
  test(`whatever is asked for, the updates follow their rules (${seed})`, { timeout: 10 * PATIENCE_MS }, async (t) => {
    let random = seed;
    const below = (count: number) => {
      // The product stays below 2^53, so the arithmetic is exact, and a seed from 1 to 25 never
      // leads to 0. Seed 1 gives 48271 first, which is odd, so the pick between two versions takes
      // the second, 1.1.0-beta.1.
      random = (random * 48_271) % 2_147_483_647;
      return random % count;
    };
    const pick = <T>(values: readonly T[]) => values[below(values.length)] as T;
    const currentVersion = pick(["1.1.0", "1.1.0-beta.1"]);
    const model = new UpdateModel(currentVersion);
    const history: unknown[] = [currentVersion];

    let installs = 0;
    let installer = Promise.withResolvers<"cancelled">();
    const { feed, downloads, updates, start } = await openUpdates(t, {
      currentVersion,
      // Each install gets a promise of its own, which stays open until endInstall settles it.
      applyStagedInstall() {
        installs += 1;
        installer = Promise.withResolvers();
        return installer.promise;
      },
    });

    // The network is in our hands: a question to the feed waits on its way, a file at the feed.
    const questions: (() => void)[] = [];
    let underWay = 0;
    const send = globalThis.fetch;
    t.mock.method(globalThis, "fetch", async (url: string, init: RequestInit) => {
      // Only questions for a channel are held here. Downloads pass and wait at the feed instead.
      if (!String(url).includes("/channels/")) return send(url, init);
      await new Promise<void>((resolve) => questions.push(resolve));
      underWay += 1;
      // Counts questions let go but not yet answered. The model expects 0, so no step ends while
      // the feed could still be asked for what the next step replaces.
      return send(url, init).finally(() => {
        underWay -= 1;
      });
    });
    let files = Promise.withResolvers<void>();
    feed.delay = (path) => path.startsWith("/files/") && files.promise;

    const actual = () => {
      const state = updates.getState();
      // How far a ".part" file has come is a matter of timing, so it is overlooked during a
      // download. In any other phase one left behind makes the comparison fail.
      const names = readdirSync(downloads).filter((name) => !name.endsWith(".part") || state.phase !== "downloading");
      return {
        phase: state.phase,
        channel: state.channel,
        available: state.available?.version ?? null,
        staged: state.stagedVersion,
        ahead: state.aheadOfChannelVersion,
        failed: state.lastInstallFailedVersion,
        error: state.errorCode,
        files: names.map((name) => readFileSync(join(downloads, name), "utf8")),
        questions: questions.length,
        underWay,
        installs,
      };
    };
    const expected = () => {
      const { phase, channel, available, staged, ahead, failed, error, checks, installs } = model;
      const files = staged ? [model.damaged ? "damaged" : `Program ${staged}`] : [];
      const seen = { phase, channel, available, staged, ahead, failed, error, files };
      return { ...seen, questions: checks.length, underWay: 0, installs };
    };

    // Each request stands beside its counterpart in the model. Four of the ten entries are
    // downloads, so that these happen often.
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
    // Nothing is awaited between the requests, so a later one meets the earlier ones unfinished.
    // The model goes on once all of them are in.
    const act = () => {
      // Up to three at the very same moment.
      for (let count = below(3); count >= 0; count -= 1) {
        const [action, inModel] = pick(actions);
        history.push(action);
        const answer = updates.invoke(action);
        // Kept rather than awaited here, since the answer may wait for a file that a later step
        // releases.
        if (action.type === "download") downloadAnswers.push(answer);
        inModel();
      }
      model.goOn();
    };
    const answerCheck = () => {
      // Questions and the model's checks stand in the same order, so one index serves both. It may
      // be a later one, which lets answers overtake each other.
      const index = below(questions.length);
      const check = model.checks[index]!;
      // Each release withdraws a random stable version in one case out of eight.
      const outcome = pick<CheckOutcome>([
        "HTTP 500",
        "HTTP 404",
        ...VERSIONS[check.channel].map((version) => ({ version, revoked: below(8) ? [] : [pick(VERSIONS.stable)] })),
      ]);
      history.push([index, outcome]);
      // "HTTP 404" without its first five characters gives 404. Null takes back the status of an
      // earlier failure.
      feed.status = typeof outcome === "string" ? Number(outcome.slice(5)) : null;
      if (typeof outcome !== "string") {
        const { version, revoked: revokedVersions } = outcome;
        feed.publish(check.channel, version, `Program ${version}`, { revokedVersions });
      }
      model.answerCheck(check, outcome);
      // Let go last, when the feed already holds what it is to answer.
      questions.splice(index, 1)[0]!();
    };
    const endDownload = () => {
      const [delivery, error] = pick(DOWNLOADS);
      history.push(delivery);
      // A failed check may have left its status at the feed. It is cleared so that the delivery
      // alone decides how this download ends.
      feed.status = null;
      feed.delivery = delivery;
      model.endDownload(error);
      files.resolve();
    };
    const endInstall = () => {
      const outcome = pick(["cancelled", "failed"] as const);
      history.push(outcome);
      model.endInstall(outcome);
      if (outcome === "cancelled") installer.resolve(outcome);
      else installer.reject(new Error("No space left"));
    };
    // Overwrites the staged file behind the service's back, as a disk or another program might.
    const damageStaged = () => {
      history.push("damaged");
      model.damaged = true;
      for (const name of readdirSync(downloads)) writeFileSync(join(downloads, name), "damaged");
    };

    // Only steps that the model's state allows are on offer. Answering a check is listed twice to
    // make it likelier, and damage is offered one time in five when a staged file lies idle.
    for (let step = 0; step < 40; step += 1) {
      const steps = [act];
      if (model.checks.length > 0) steps.push(answerCheck, answerCheck);
      if (model.download) steps.push(endDownload);
      if (model.installing) steps.push(endInstall);
      if (model.staged && !model.installing && !model.download && below(5) === 0) steps.push(damageStaged);
      pick(steps)();
      // One that finds its file already there changes nothing that could be seen.
      if (!model.download) await Promise.all(downloadAnswers.splice(0));
      // The model is there at once, while the service needs some turns of the event loop. After
      // the deadline the assertion shows the difference along with the steps that led to it.
      const deadline = performance.now() + PATIENCE_MS;
      do await setImmediate();
      while (!isDeepStrictEqual(actual(), expected()) && performance.now() < deadline);
      assert.deepEqual(actual(), expected(), JSON.stringify(history));
      // A download still waiting keeps its gate. With a new one, endDownload would open a gate at
      // which nobody waits.
      if (!model.download) files = Promise.withResolvers();
    }

    // Starts again from what was stored. A damaged file must no longer count as staged, and an
    // install still open at the close counts as failed for its version.
    await updates.close();
    const { channel, stagedVersion, lastInstallFailedVersion } = (await start()).getState();
    const staged = model.damaged ? null : model.staged;
    assert.deepEqual(
      [channel, stagedVersion, lastInstallFailedVersion],
      [model.channel, staged, model.installing ? staged : null],
      JSON.stringify(history),
    );
  });
}

test("what is asked for at any moment leaves whole files, and no update fails by itself", async (t) => {
  // Waits a random number of event loop turns: a start of 2.5 gives three.
  const turns = async (atMost: number) => {
    for (let count = Math.random() * atMost; count > 0; count -= 1) await setImmediate();
  };
  const pick = <T>(values: readonly T[]) => values[Math.floor(Math.random() * values.length)] as T;
  // For 1.2.0 that makes 260,000 characters, enough for a file to be caught half written.
  const program = (version: string) => `Program ${version}`.repeat(20_000);
  const failures = new Set<unknown>();
  const { feed, downloads, updates } = await openUpdates(t, {
    // Looks at the file three times with pauses between, while other requests go on. Replacing or
    // removing it during an install would show here.
    async applyStagedInstall({ version, filePath }) {
      for (let look = 0; look < 3; look += 1) {
        assert.ok(readFileSync(filePath, "utf8") === program(version), `${version} isn't whole while it is installed`);
        await turns(20);
      }
      return "cancelled";
    },
    // Feeds that can't be understood are published on purpose, so their error is entered as null,
    // like no error. Any other message would remain in the set and fail the last assertion.
    onChange: ({ errorCode, errorMessage }) => failures.add(errorCode === "invalid-manifest" ? null : errorMessage),
  });
  feed.delay = () => turns(30);
  for (let round = 0; round < 5; round += 1) {
    const answers: Promise<unknown>[] = [];
    for (let count = 0; count < 40; count += 1) {
      const channel = pick(["stable", "beta"] as const);
      const version = pick(VERSIONS[channel]);
      // Sometimes the feed says nothing that could be understood.
      feed.publish(channel, version, program(version), Math.random() < 0.2 ? { notes: null } : {});
      const type = pick(["check", "download", "download", "install", "cancel-download", "set-channel"] as const);
      // One object carries the values for every type, and each type takes what it needs.
      answers.push(updates.invoke({ type, channel, manual: true }));
      await turns(30);
    }
    await Promise.all(answers);
    const { stagedVersion, channel } = updates.getState();
    const files = readdirSync(downloads).map((name) => sha256Hex(readFileSync(join(downloads, name))));
    // Once all is answered, the directory holds the staged file and nothing else, or nothing at
    // all.
    assert.deepEqual(files, stagedVersion ? [sha256Hex(program(stagedVersion))] : []);
    // Higher than all of VERSIONS, so a check that doesn't offer it shows that the rush left the
    // service stuck.
    feed.publish(channel, "2.0.0", program("2.0.0"));
    assert.equal((await updates.invoke({ type: "check", manual: true })).available?.version, "2.0.0");
  }
  assert.deepEqual([...failures], [null]);
});
