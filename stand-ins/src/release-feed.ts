import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { ReleaseChannelDocument, ReleaseChannelName } from "@quillmoor/app-host-protocol/release-channel";
import { sha256Hex } from "@quillmoor/encoding/digests";

/**
 * Takes the place of the release feed and of the storage that holds its files. How it behaves may change at any time,
 * also while a request waits for its answer.
 */
export class ReleaseFeed {
  /** Answers everything with this status and nothing else. */
  status: number | null = null;
  /** How a file arrives. A stalled one stops halfway, and its connection stays open. */
  delivery: "whole" | "wrong digest" | "one byte too many" | "cut off" | "stalled" = "whole";
  /** Each answer waits for it. */
  delay: (path: string) => unknown = () => {};
  /** The address of every request that came in. */
  readonly requests: string[] = [];
  readonly #answers = new Map<string, object | Buffer>();
  readonly #server = createServer((request, response) => this.#answer(request, response));

  static async start(): Promise<ReleaseFeed> {
    const feed = new ReleaseFeed();
    await new Promise<void>((resolve) => feed.#server.listen(0, "127.0.0.1", resolve));
    return feed;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** Makes this the newest release of a channel, with one file for every system. Other fields may be anything. */
  publish(
    channel: ReleaseChannelName,
    version: string,
    content: string | Buffer,
    fields: { readonly [Name in keyof ReleaseChannelDocument]?: unknown } = {},
  ): void {
    const file = Buffer.from(content);
    const name = `Quillmoor-${channel}`;
    const path = `/files/${version}/${name}`;
    const artifact = { name, url: this.origin + path, sha256: sha256Hex(file), size: file.length };
    this.#answers.set(path, file);
    this.#answers.set(`/channels/${channel}.json`, {
      schemaVersion: 1,
      channel,
      version,
      tag: `v${version}`,
      commit: "0".repeat(40),
      publishedAt: "2027-01-01T00:00:00Z",
      androidVersionCode: 1,
      notes: `What is new in ${version}`,
      platforms: { darwinUniversalZip: artifact, win32X64Setup: artifact, linuxX64AppImage: artifact },
      ...fields,
    });
  }

  close(): Promise<void> {
    return new Promise((resolve) => {
      this.#server.close(() => resolve());
      this.#server.closeAllConnections();
    });
  }

  async #answer({ url = "/" }: IncomingMessage, response: ServerResponse): Promise<void> {
    this.requests.push(url);
    const [path = ""] = url.split("?");
    await this.delay(path);
    const answer = this.#answers.get(path);
    if (this.status !== null || !answer) response.writeHead(this.status ?? 404).end();
    else if (Buffer.isBuffer(answer)) this.#deliver(answer, response);
    else response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer));
  }

  #deliver(file: Buffer, response: ServerResponse): void {
    if (this.delivery === "whole") response.end(file);
    else if (this.delivery === "one byte too many") response.end(Buffer.concat([file, Buffer.alloc(1)]));
    else if (this.delivery === "wrong digest") response.end(Buffer.from(file).fill(0, 0, 1));
    else {
      response.writeHead(200, { "content-length": file.length });
      response.write(file.subarray(0, file.length / 2), () => {
        if (this.delivery === "cut off") response.destroy();
      });
    }
  }
}
