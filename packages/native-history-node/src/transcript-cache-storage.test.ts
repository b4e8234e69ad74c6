/*
 * Drives `TranscriptCacheStorage` directly, without a worker, on a directory of its own for each
 * test. Most tests store turns through `snapshot` or the single operations, harm the turn file,
 * the blobs or the index from outside, and then look at what a page shows. Turns are given to
 * `snapshot` with the newest first, while their places count from the oldest, which is 0. A page
 * can be read only once `snapshot` or `finish` has recorded the thread.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { nativeHistory } from "./testing/native-history.ts";
import { TranscriptCacheStorage } from "./transcript-cache-storage.ts";
import type { TranscriptItem, TranscriptTurn } from "./turn-projection.ts";

const SOURCE = { position: 10, identity: "1:2", path: "/transcript" };
const expired = { code: "TRANSCRIPT_CURSOR_EXPIRED", message: "Transcript page expired; reload history" };

/**
 * Some tests close the storage themselves, so `close` has to bear the second call made here when
 * the test ends. The paths returned are those of a thread with the id "thread".
 */
function openStorage(context: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-transcripts-"));
  const storage = new TranscriptCacheStorage(directory, 3);
  context.after(() => {
    storage.close();
    rmSync(directory, { recursive: true });
  });
  /** What the daemon does when a transcript has changed. */
  const snapshot = (turns: readonly TranscriptTurn[], rebuild = false) =>
    storage.snapshot("thread", turns, SOURCE, "watermark", storage.meta("thread"), rebuild).kind;
  const transcripts = join(directory, "cache", "transcripts");
  return {
    directory,
    storage,
    snapshot,
    turnFile: join(transcripts, "thread.turns.jsonl"),
    blobs: join(transcripts, "thread.blobs"),
  };
}

/**
 * `fields` come after the status and can replace it, which is how a running turn is made.
 */
function turn(id: string, fields: Record<string, unknown> = {}, items: readonly TranscriptItem[] = []): TranscriptTurn {
  return { id, status: "completed", ...fields, items };
}

/**
 * Joins the ids, so that a page of two reads "e,d" and its order is compared too.
 */
function page(storage: TranscriptCacheStorage, cursor: string | null, direction = "desc", limit = 2) {
  const { data, nextCursor } = storage.readPage("thread", cursor, limit, "notLoaded", direction);
  return { ids: data.map(({ id }) => id).join(), nextCursor };
}

test("a history is read in pages from either end", (context) => {
  const { storage, snapshot } = openStorage(context);
  // The places are a = 0 up to e = 4.
  snapshot(["e", "d", "c", "b", "a"].map((id) => turn(id)));
  for (const [direction, kind, pages] of [
    ["desc", "transcript", ["e,d", "c,b", "a"]],
    ["asc", "transcript-asc", ["a,b", "c,d", "e"]],
  ] as const) {
    const first = page(storage, null, direction);
    const second = page(storage, first.nextCursor, direction);
    const last = page(storage, second.nextCursor, direction);
    assert.deepEqual([first.ids, second.ids, last.ids, last.nextCursor], [...pages, null]);
    // The cursor ends with the place of the last turn shown: d = 3 after "e,d", and b = 1 after
    // "a,b".
    assert.match(first.nextCursor!, new RegExp(`^${kind}:[^:]+:${direction === "asc" ? 1 : 3}$`));
    const wrongWay = direction === "asc" ? "desc" : "asc";
    // The direction is part of the cursor, so one from the other direction counts as expired and
    // doesn't give a wrong page.
    assert.throws(() => page(storage, first.nextCursor, wrongWay), expired);
  }
  for (const limit of [0, -1, Number.NaN]) assert.throws(() => page(storage, null, "asc", limit), TypeError);
});

test("a thread that isn't projected asks for its history", (context) => {
  const { storage } = openStorage(context);
  assert.throws(() => page(storage, null), expired);
  // Records the thread without any turn. From here on an empty page is the right answer, where
  // before there was nothing to tell an empty history from an unknown one.
  storage.finish("thread", "watermark", 0, "1:2", "/transcript", "epoch");
  assert.deepEqual(storage.readPage("thread", null, 5, "full", "desc"), {
    data: [],
    nextCursor: null,
    itemsPaginationByTurnId: {},
    totalTurnCount: 0,
  });
});

test("a transcript that has grown keeps its cursors, and any other is projected anew", (context) => {
  const { storage, snapshot, turnFile } = openStorage(context);
  const running = turn("b", { status: "inProgress" });
  assert.equal(snapshot([running, turn("a")]), "rebuild");
  // Points behind b, at place 1, and is used again after the transcript has grown.
  const { nextCursor } = page(storage, null, "desc", 1);
  const { size } = statSync(turnFile);
  assert.equal(snapshot([running, turn("a")]), "increment");
  // Not a byte was appended, as both turns were the same as before.
  assert.equal(statSync(turnFile).size, size);

  // The last turn was still running, so it may change and others may follow it without a new
  // projection.
  assert.equal(snapshot([turn("c"), turn("b"), turn("a")]), "increment");
  // The cursor from before still leads on to a, although c is now in front.
  assert.equal(page(storage, nextCursor).ids, "a");
  assert.equal(storage.meta("thread")?.total_turns, 3);
  // Each row starts from what the one before it has stored. The fourth leaves x running in the
  // first place, so that the fifth can finish a turn that wasn't the last.
  for (const [why, turns, asked] of [
    ["a turn is gone", [turn("b"), turn("a")], false],
    ["the first is another", [turn("b"), turn("x")], false],
    ["a completed turn has changed", [turn("b", { note: 1 }), turn("x")], false],
    ["it is asked for", [turn("b"), turn("x", { status: "inProgress" })], true],
    ["a running turn that wasn't the last has changed", [turn("b"), turn("x")], false],
  ] as const) {
    const before = page(storage, null, "desc", 1).nextCursor;
    assert.equal(snapshot(turns, asked), "rebuild", why);
    // A new projection may have put other turns at the same places, so the old cursor must not
    // work.
    assert.throws(() => page(storage, before), expired);
  }
  // A repeated id fails the whole call, even with a rebuild asked for, and the page below still
  // shows the turns stored before.
  assert.throws(() => snapshot([turn("b"), turn("b")], true), { message: "Native transcript repeated Turn" });
  assert.equal(page(storage, null).ids, "b,x");
});

for (const [what, harm] of [
  ["gone", (path: string) => rmSync(path)],
  ["shorter than it was", (path: string) => truncateSync(path, 50)],
] as const) {
  test(`a transcript is projected anew when its turn file is ${what}`, (context) => {
    const { storage, snapshot, turnFile } = openStorage(context);
    const turns = [turn("b"), turn("a")];
    snapshot(turns);
    harm(turnFile);
    // The turns are the same and the index is unharmed, so only the state of the turn file can
    // call for a new projection.
    assert.equal(snapshot(turns), "rebuild");
    assert.deepEqual(storage.readPage("thread", null, 9, "full", "desc").data, turns);
  });
}

test("a turn file that holds hardly anything but old lines is written anew", (context) => {
  const { snapshot, turnFile } = openStorage(context);
  const turns = [turn("b"), turn("a")];
  snapshot(turns);
  const { size } = statSync(turnFile);
  // As many looks at a long turn that runs leave it.
  truncateSync(turnFile, 2 ** 25);
  // `truncateSync` has made the file longer here, by filling it with zeros. At 33,554,432 bytes it
  // is still kept; one byte more, and it is written anew at its first size.
  assert.equal(snapshot(turns), "increment");
  truncateSync(turnFile, 2 ** 25 + 1);
  assert.equal(snapshot(turns), "rebuild");
  assert.equal(statSync(turnFile).size, size);
});

test("an index whose own records are damaged begins anew, and one of another kind is refused", (context) => {
  const { storage, directory } = openStorage(context);
  const path = join(directory, "cache", "transcript-index.sqlite");
  // Opens the index, which writes the record of its migration that is damaged below.
  storage.meta("thread");
  // Closed first, so that the whole database is in the one file that is changed.
  storage.close();
  const bytes = readFileSync(path);
  const record = bytes.indexOf("disposable-transcript-projection");
  // Wipes 200 bytes from the name of the migration on, which spoils the record of how the index
  // was made.
  writeFileSync(path, bytes.fill(0, record, record + 200));
  const reopened = new TranscriptCacheStorage(directory, 3);
  assert.equal(reopened.meta("thread"), undefined);
  reopened.close();

  // The same file, now with a table that doesn't belong to the cache. Such a database is refused
  // with an error and not replaced, as it may hold somebody's data.
  const other = new DatabaseSync(path);
  other.exec("CREATE TABLE notes (id TEXT)");
  other.close();
  assert.throws(() => new TranscriptCacheStorage(directory, 3).meta("thread"), { name: "SqliteLifecycleError" });
});

test("turns are stored one by one too, at their places", (context) => {
  const { storage } = openStorage(context);
  // Places are given explicitly, so the order of the entries doesn't matter.
  storage.batch("thread", [
    { turn: turn("b"), seq: 1 },
    { turn: turn("a"), seq: 0 },
  ]);
  // a is known and keeps its place 0 with the new content. Only the new turns are numbered, c = 2
  // and d = 3.
  storage.append("thread", [turn("a", { note: 1 }), turn("c"), turn("d")], 2);
  storage.hydrate("thread", [turn("c", { note: 2 })]);
  // b is known, but the unknown turn fails the whole call: further down b still has no note.
  assert.throws(() => storage.hydrate("thread", [turn("b", { note: 3 }), turn("unknown")]), {
    message: "Transcript Turn disappeared during hydration",
  });
  // a already has place 0, and a turn can't have two in one thread.
  assert.throws(() => storage.batch("thread", [{ turn: turn("a"), seq: 9 }]), /UNIQUE/);
  storage.finish("thread", "watermark", 0, "1:2", "/transcript", "epoch");
  assert.deepEqual(
    storage.readPage("thread", null, 9, "full", "asc").data.map(({ id, note }) => [id, note]),
    [
      ["a", 1],
      ["b", undefined],
      ["c", 2],
      ["d", undefined],
    ],
  );
  // The spread makes plain objects of the rows, since strict `deepEqual` compares prototypes as
  // well.
  assert.deepEqual(
    [{ ...storage.turn("thread", "c") }, { ...storage.maximum("thread") }],
    [{ turn_seq: 2 }, { seq: 3 }],
  );
});

test("a large output is kept for as long as a turn has it", (context) => {
  const { storage, blobs } = openStorage(context);
  const output = "x".repeat(5000);
  const tool = { id: "i", type: "dynamicToolCall", output };
  // Three items in two turns share one output, which is stored as a single blob.
  storage.append("thread", [turn("a", {}, [tool]), turn("b", {}, [tool, { ...tool, id: "j" }])], 0);
  const [blob, ...others] = readdirSync(blobs);
  assert.deepEqual(others, []);
  // As a kill or a full disk once left it.
  truncateSync(join(blobs, blob!), 100);
  // b still refers to the blob, so it must stay.
  storage.hydrate("thread", [turn("a")]);
  // Gone from one turn and back in a later one of the same call.
  storage.hydrate("thread", [turn("b"), turn("a", {}, [tool])]);
  storage.finish("thread", "watermark", 0, "1:2", "/transcript", "epoch");
  // The blob was cut to 100 bytes, so the full output shows that it was written again and not
  // taken for present.
  assert.deepEqual(storage.readPage("thread", null, 1, "full", "asc").data, [turn("a", {}, [tool])]);
  // The last reference is gone, and the file goes with it.
  storage.hydrate("thread", [turn("a")]);
  assert.deepEqual(readdirSync(blobs), []);
});

test("a call that fails leaves nothing on the disk, and takes nothing from older turns", (context) => {
  const { storage, turnFile, blobs } = openStorage(context);
  const tool = (output: string) => ({ id: output[0], type: "dynamicToolCall", output });
  // One output stays on the disk, one is removed from it below, and one is new with the failing
  // call.
  const [known, lost, unknown] = ["x", "y", "z"].map((letter) => tool(letter.repeat(5000)));
  storage.append("thread", [turn("a", {}, [known!, lost!])], 0);
  const { size } = statSync(turnFile);
  const names = readdirSync(blobs);
  // Blobs are named by their digest, so the right one is found by its content.
  for (const name of names) if (readFileSync(join(blobs, name), "utf8").startsWith("y")) rmSync(join(blobs, name));

  const entry = { turn: turn("b", {}, [known!, lost!, unknown!]), seq: 1 };
  // The second entry gives the same turn another place and fails after the first was accepted, so
  // there is something to undo.
  assert.throws(() => storage.batch("thread", [entry, { ...entry, seq: 2 }]), /UNIQUE/);
  // The line of the first entry has been taken off the file again.
  assert.equal(statSync(turnFile).size, size);
  // What an older turn lacked has come back.
  assert.deepEqual(readdirSync(blobs), names);
});

test("large outputs that were lost on the disk come back with the next snapshot", (context) => {
  const { storage, snapshot, blobs } = openStorage(context);
  const turns = ["b", "a"].map((id) => turn(id, {}, [{ id: "i", type: "dynamicToolCall", output: id.repeat(5000) }]));
  snapshot(turns);
  // The names follow from digests, so it isn't known which turn loses its output; the comparison
  // of both turns covers either case.
  const [lost, emptied] = readdirSync(blobs).map((name) => join(blobs, name));
  rmSync(lost!);
  // As a power cut may leave it.
  truncateSync(emptied!);
  // The turns haven't changed, yet their outputs are checked on the disk and written again,
  // without a new projection.
  assert.equal(snapshot(turns), "increment");
  assert.deepEqual(storage.readPage("thread", null, 9, "full", "desc").data, turns);
});

test("what was changed or lost on the disk is never shown", (context) => {
  const { storage, snapshot, turnFile, blobs } = openStorage(context);
  snapshot([turn("a", {}, [{ id: "i", type: "dynamicToolCall", output: "x".repeat(5000) }])]);
  const read = () => storage.readPage("thread", null, 1, "full", "desc");
  // As long as the real output, so the size gives nothing away and only the digest does.
  writeFileSync(join(blobs, readdirSync(blobs)[0]!), "y".repeat(5000));
  assert.throws(read, { message: "Corrupt transcript blob" });
  // The length stays the same and the offsets still fit. The line is checked before its blobs are
  // read, so the error is now another one, although the blob is still wrong.
  writeFileSync(turnFile, readFileSync(turnFile, "utf8").replace("completed", "COMPLETED"));
  assert.throws(read, { message: "Corrupt transcript cache" });
  // The index still points beyond the new end of the file.
  truncateSync(turnFile, 100);
  assert.throws(read, { message: "Invalid transcript cache offset" });
});

test("each view shows what it is for, and a cursor leads from a preview to the full item", (context) => {
  const { storage, snapshot } = openStorage(context);
  // Has a question, a command, a tool call and an answer. With the two calls added below, the tool
  // is item 2 and the app's call item 5.
  const [native] = nativeHistory(1);
  const content = [{ type: "text", text: "x".repeat(2000) }];
  const call = { id: "call", type: "mcpToolCall", status: "completed", result: { content, isError: false } };
  const full = { ...native!, items: [...native!.items, call, { ...call, id: "app", mcpAppUi: "ui" }] };
  snapshot([full]);
  const items = (view: string, cursor: string | null = null, itemId?: string) =>
    storage.readPage("thread", cursor, 1, view, "desc", itemId).data[0]!.items;

  assert.deepEqual(items("full"), full.items);
  assert.deepEqual(
    items("text").map(({ type }) => type),
    ["userMessage", "agentMessage"],
  );
  const [, command, tool, , mcp, app] = items("presentation");
  assert.equal(command!.aggregatedOutput, null);
  // Both are large but shown in full: one is of a type that has no preview, the other belongs to
  // an app.
  assert.deepEqual([tool, app], [full.items[2], full.items[5]]);
  assert.deepEqual(mcp!.result, { content: [], isError: false });
  for (const preview of [command!, mcp!]) {
    const { cursor } = preview.historyDetail as { cursor: string };
    // With an item's id, the cursor from its preview gives a turn that holds this item alone,
    // complete.
    const [detail] = items("full", cursor, preview.id as string);
    assert.deepEqual(
      detail,
      full.items.find(({ id }) => id === preview.id),
    );
  }
});

test("a generated image is shown from its file when that is known", (context) => {
  const { storage } = openStorage(context);
  // Large enough to be moved to a blob, whose reference is where the resource is kept.
  const image = { id: "i", type: "imageGeneration", result: "x".repeat(2000) };
  const resource = {
    version: 1,
    path: "/images/i.png",
    byteSize: 1,
    sha256: "0".repeat(64),
    mimeType: "image/png",
    width: 2,
    height: 3,
  };
  const shown = (record: unknown, showsImages = true) => {
    // The key is the JSON of the turn's id and the item's id.
    const resources = { '["t","i"]': record };
    // Projected anew each time, so that the resource of an earlier call isn't kept.
    storage.snapshot("thread", [turn("t", {}, [image])], SOURCE, "w", undefined, true, resources);
    return storage.readPage("thread", null, 1, "presentation", "desc", null, showsImages).data[0]!.items[0]!;
  };
  const { src, result, imageDimensions } = shown(resource);
  assert.deepEqual([src, result, imageDimensions], ["/images/i.png", null, { width: 2, height: 3 }]);
  // A reader that can't show images by path gets the data itself.
  assert.deepEqual(shown(resource, false), image);
  // Each change breaks one rule: the path must be absolute, the version 1, the type PNG. The two
  // sides are allowed by themselves, but make 1,073,741,824 pixels, above the limit of 67,108,864.
  for (const change of [
    { path: "i.png" },
    { version: 2 },
    { width: 32_768, height: 32_768 },
    { mimeType: "image/gif" },
  ]) {
    assert.deepEqual(shown({ ...resource, ...change }), image);
  }
});

test("threads whose ids can't name a file have files of their own", (context) => {
  const { storage } = openStorage(context);
  // The first has characters that a file name may not take from an id, the second is one longer
  // than the 128 allowed. Both are stored under their digests.
  for (const id of ["../thread", "x".repeat(129)]) {
    storage.append(id, [turn("a")], 0);
    assert.equal(storage.exists(id), true);
    storage.drop(id);
    // After `drop` neither the thread nor a last place is left.
    assert.deepEqual([storage.exists(id), storage.maximum(id).seq], [false, null]);
  }
  storage.close();
  assert.throws(() => storage.meta("thread"), { message: "Transcript cache closed" });
});
