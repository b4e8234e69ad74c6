/*
 * Serves one staged archive and a small JSON feed from a temporary server on the loopback address,
 * so that the system's updater can fetch them. The server must listen first, since the feed
 * contains its port. Then the updater is pointed at the feed, and its first event or the time
 * limit decides the result. The server is closed whichever way that goes.
 */
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { basename } from "node:path";
import { pipeline } from "node:stream/promises";
import type { MacUpdater } from "@quillmoor/desktop-runtime/contract/mac";
import type { StagedDesktopUpdate } from "./desktop-update-state.ts";

const STAGING_MS = 90_000;

/** Hands a staged update to the system's updater, which takes it from a feed alone. Done when the updater holds it. */
export async function stageMacSquirrelLoopbackUpdate(updater: MacUpdater, staged: StagedDesktopUpdate): Promise<void> {
  // A request's address arrives still encoded, so the name is encoded for the comparison: "a
  // b.zip" is asked for as "/a%20b.zip".
  const archive = `/${encodeURIComponent(basename(staged.filePath))}`;
  // Filled in once the port is known, before the updater hears of the address.
  let feed = "";
  const server = createServer((request, response) => {
    if (request.url === "/feed.json") {
      // Counts bytes, not characters: an "é" in the notes takes two, and too small a length would
      // cut the JSON short.
      const headers = { "content-type": "application/json; charset=utf-8", "content-length": Buffer.byteLength(feed) };
      response.writeHead(200, headers).end(feed);
    } else if (request.url === archive) {
      response.writeHead(200, { "content-type": "application/zip", "content-length": staged.artifact.size });
      // An updater that goes away midway says so itself.
      pipeline(createReadStream(staged.filePath), response).catch(() => {});
    } else {
      response.writeHead(404).end();
    }
  });
  // Port 0 lets the system choose a free one.
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  try {
    const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const { tag: name, notes, publishedAt } = staged;
    feed = JSON.stringify({ url: origin + archive, name, notes, pub_date: publishedAt });
    await download(updater, `${origin}/feed.json`);
  } finally {
    const closed = once(server, "close");
    server.close();
    // A connection that never sent a request would hold it open for a minute.
    server.closeAllConnections();
    await closed;
  }
}

async function download(updater: MacUpdater, feed: string): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // Gives back a handler, so nothing is rejected until the event or the timer calls it.
  const fail = (message: string) => () => reject(new Error(message));
  const timer = setTimeout(fail("Timed out staging update with Squirrel.Mac"), STAGING_MS);
  // Subscribed before the check begins, so that no early answer is missed. The promise settles
  // once, so later events change nothing.
  const subscriptions = [
    updater.on("downloaded", resolve),
    updater.on("none", fail("Squirrel.Mac reported no update available from local feed")),
    updater.on("error", reject),
  ];
  try {
    updater.setFeed(feed);
    updater.check();
    await promise;
  } finally {
    clearTimeout(timer);
    // Also after a failure, or the handlers of this attempt would stay on the updater.
    for (const unsubscribe of subscriptions) unsubscribe();
  }
}
