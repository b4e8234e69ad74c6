import { open } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join, resolve, sep } from "node:path";
import { pipeline } from "node:stream/promises";

const contentTypes: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".wasm": "application/wasm",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

/** They name the assets of a build, so a browser must never keep them beyond it. */
const ENTRY_PATHS = ["/", "/index.html", "/version.json"];

/** The file that a path names, or null for one that can't be decoded or leads out of the root. */
export function resolveRequestPath(root: string, path: string): string | null {
  let decoded: string;
  try {
    decoded = decodeURIComponent(path);
  } catch {
    return null;
  }
  if (decoded.includes("\0")) return null;
  const file = resolve(root, decoded.replace(/^\/+/, "") || "index.html");
  return file === root || file.startsWith(join(root, sep)) ? file : null;
}

/**
 * Answers with a file; false when there is none at that place.
 * @param path as the browser asked for it, which decides how long the browser may keep the file
 */
export async function serveFile(
  request: IncomingMessage,
  response: ServerResponse,
  filePath: string,
  path: string,
): Promise<boolean> {
  // One open file for size and content: a build may be replacing it.
  await using file = await openIfPresent(filePath);
  const stats = await file?.stat();
  if (!file || !stats?.isFile()) return false;
  response.statusCode = 200;
  response.setHeader("content-length", stats.size);
  response.setHeader("content-type", contentTypes[extname(filePath).toLowerCase()] ?? "application/octet-stream");
  response.setHeader("x-content-type-options", "nosniff");
  response.setHeader("etag", `W/"${stats.size.toString(16)}-${Math.trunc(stats.mtimeMs).toString(16)}"`);
  response.setHeader("cache-control", cachePolicy(path));
  if (serveNotModified(request, response)) return true;
  if (request.method === "HEAD") response.end();
  else await pipeline(file.createReadStream({ autoClose: false }), response);
  return true;
}

function cachePolicy(path: string): string {
  if (ENTRY_PATHS.includes(path)) return "no-store, max-age=0";
  return isContentHashedAsset(path) ? "public, max-age=31536000, immutable" : "no-cache";
}

function isContentHashedAsset(path: string): boolean {
  return /^\/assets\/.+-[\w-]{6,}\.[^/]+$/.test(path);
}

/** Spares the browser a file that it has already. */
function serveNotModified(request: IncomingMessage, response: ServerResponse): boolean {
  const tag = response.getHeader("etag");
  const known = request.headers["if-none-match"];
  if (
    typeof tag !== "string" ||
    known === undefined ||
    /\bno-store\b/i.test(String(response.getHeader("cache-control")))
  )
    return false;
  const strong = (entityTag: string) => entityTag.replace(/^W\//, "");
  const tags = known.match(/(?:W\/)?"[^"\r\n]*"|\*/g) ?? [];
  if (!tags.some((entityTag) => entityTag === "*" || strong(entityTag) === strong(tag))) return false;
  response.removeHeader("content-length");
  response.writeHead(304).end();
  return true;
}

async function openIfPresent(path: string) {
  try {
    return await open(path);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || code === "ENOTDIR") return undefined;
    throw error;
  }
}
