import { readBody } from "@quillmoor/encoding/read-body";
import { isText } from "@quillmoor/encoding/value-rules";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";
import { TALLOWBY_ARTIFACT_ORIGIN, TALLOWBY_ORIGIN } from "../product/identity.ts";
import { trustSystemCertificates } from "../servers/system-certificates.ts";

const MAX_RESPONSE_BYTES = 2 * 1024 * 1024;
const TIME_LIMIT_MS = 15_000;
const REDIRECTS: readonly number[] = [301, 302, 303, 307, 308];

/** Its message is meant for the person at the page. */
class DesktopTallowbyRequestError extends Error {
  override readonly name = "DesktopTallowbyRequestError";
}

export interface TallowbyResponse {
  /** Also that of a failure: the page makes of it what it likes. */
  readonly status: number;
  readonly contentType: string | null;
  readonly body: Uint8Array;
}

/** Answers the page's requests to the skill catalogue, which it can't reach itself. */
export function registerTallowbyRequests(desktop: DesktopState): void {
  register(desktop, "quillmoor:tallowby-get", async (_caller, path) => {
    try {
      return await requestDesktopTallowby(path);
    } catch (error) {
      throw desktopTallowbyPublicError(error);
    }
  });
}

export async function requestDesktopTallowby(path: unknown, request = fetch): Promise<TallowbyResponse> {
  const url = validateDesktopTallowbyPath(path);
  trustSystemCertificates();
  // However this ends, no unread answer keeps its connection.
  const end = new AbortController();
  const signal = AbortSignal.any([AbortSignal.timeout(TIME_LIMIT_MS), end.signal]);
  const get = (address: URL) =>
    request(address, {
      redirect: "manual",
      cache: "no-store",
      credentials: "omit",
      headers: { Accept: "application/json, text/plain;q=0.9, */*;q=0.1" },
      signal,
    });
  try {
    let response = await get(url);
    const target = validateTallowbyRedirect(url, response);
    if (target) {
      response = await get(target);
      if (validateTallowbyRedirect(target, response)) {
        throw new DesktopTallowbyRequestError("Tallowby 下载重定向次数过多。");
      }
    }
    const body = await readBody(response, MAX_RESPONSE_BYTES);
    if (body === null) throw new DesktopTallowbyRequestError("Tallowby 响应过大，无法读取。");
    return { status: response.status, contentType: response.headers.get("content-type"), body: await body.bytes() };
  } finally {
    end.abort();
  }
}

function validateDesktopTallowbyPath(path: unknown): URL {
  if (!isText(path, { max: 4096 })) throw new DesktopTallowbyRequestError("Tallowby 请求格式无效。");
  const url = URL.parse(path, TALLOWBY_ORIGIN);
  if (!url) throw new DesktopTallowbyRequestError("Tallowby 请求地址无效。");
  // The address too, which "/api/../" leads out of.
  if (!path.startsWith("/api/") || !url.pathname.startsWith("/api/") || !isPlainAddress(url, TALLOWBY_ORIGIN)) {
    throw new DesktopTallowbyRequestError("桌面客户端不支持此 Tallowby 请求。");
  }
  return url;
}

/** Where the answer sends us, or null when it is one. */
function validateTallowbyRedirect(current: URL, response: Response): URL | null {
  if (!REDIRECTS.includes(response.status)) return null;
  const location = response.headers.get("location");
  const target = location ? URL.parse(location, current) : null;
  if (!target) throw new DesktopTallowbyRequestError("Tallowby 返回了无效的下载地址。");
  if (!isPlainAddress(target, TALLOWBY_ARTIFACT_ORIGIN)) {
    throw new DesktopTallowbyRequestError("Tallowby 返回了不受支持的下载地址。");
  }
  return target;
}

function isPlainAddress(url: URL, origin: string): boolean {
  return url.origin === origin && url.username === "" && url.password === "" && url.hash === "";
}

export function desktopTallowbyPublicError(error: unknown): Error {
  if (error instanceof DesktopTallowbyRequestError) return new Error(error.message);
  const { name } = error as Error;
  if (name === "TimeoutError" || name === "AbortError") return new Error("Tallowby 请求超时，请检查网络后重试。");
  return new Error("无法连接 Tallowby，请稍后重试。");
}
