/*
 * Checks how the feed reader treats redirects and oversized answers, using servers on the loopback
 * address. One server answers from a table of redirects and records each address asked for. The
 * other sends a document just over the size limit.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { servePages } from "@quillmoor/desktop-runtime/testing/serve-pages";
import { readReleaseFeed } from "./release-feed.ts";

test("the feed may send us on, but never over plain HTTP", async (t) => {
  const asked: string[] = [];
  const redirects: Record<string, string> = {
    "/channels/stable.json": "/moved.json",
    // Whoever sits on the way to such a host could answer in its place.
    "/channels/beta.json": "http://127.0.0.2/moved.json",
    "/endless/channels/beta.json": "/endless/channels/beta.json",
  };
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    const location = redirects[url];
    // "/moved.json" isn't in the table, so the redirect to it ends in a 404, which the reader
    // turns into null.
    response.writeHead(location ? 302 : 404, { location: location ?? "" }).end();
  }).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const releasesOrigin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The path goes in front of the channel's address, so "/endless" leads to the entry that
  // redirects to itself.
  const read = (channel: "stable" | "beta", path = "") =>
    readReleaseFeed(channel, { releasesOrigin: releasesOrigin + path, allowHttpLoopback: true }, false, () => {});

  assert.equal(await read("stable"), null);
  assert.deepEqual(asked, ["/channels/stable.json", "/moved.json"]);
  await assert.rejects(read("beta"), { message: "Update feed must use HTTPS without embedded credentials" });
  // After 20 redirects the next 302 is handed back as it is, and counts as a failed answer.
  await assert.rejects(read("beta", "/endless"), { message: "Update feed returned HTTP 302" });
});

test("a feed can't fill the memory", async (t) => {
  // One byte over the limit of 1 MiB. Blanks alone aren't JSON either, so the message proves that
  // the length was what stopped it.
  const site = await servePages({ "/channels/stable.json": " ".repeat(1024 * 1024 + 1) });
  t.after(() => site.close());
  const options = { releasesOrigin: site.url(""), allowHttpLoopback: true };
  await assert.rejects(
    readReleaseFeed("stable", options, false, () => {}),
    { message: "Release channel document is too long" },
  );
});
