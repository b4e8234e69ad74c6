import {
  buildReleaseChannelUrl,
  parseReleaseChannelDocument,
  type ReleaseAddressRule,
  type ReleaseChannelDocument,
  type ReleaseChannelName,
  releaseUrl,
} from "@quillmoor/app-host-protocol/release-channel";
import { readBody } from "@quillmoor/encoding/read-body";
import { trustSystemCertificates } from "../servers/system-certificates.ts";
import { DesktopUpdateError } from "./desktop-update-state.ts";

const TIME_LIMIT_MS = 15_000;
const MAX_REDIRECTS = 20;
const MAX_DOCUMENT_BYTES = 1024 * 1024;

export interface ReleaseFeedOptions extends ReleaseAddressRule {
  /** Another feed than the maker's. */
  readonly releasesOrigin?: string;
}

/**
 * What the feed says of a channel; null when it has nothing there.
 * @param fresh whether no cache on the way may answer
 * @param answered called when an answer comes, whatever it says
 */
export async function readReleaseFeed(
  channel: ReleaseChannelName,
  options: ReleaseFeedOptions,
  fresh: boolean,
  answered: () => void,
): Promise<ReleaseChannelDocument | null> {
  // Also for the download that follows: a company may read all that comes from the web, and sign it anew.
  trustSystemCertificates();
  const url = buildReleaseChannelUrl(channel, options.releasesOrigin);
  const response = await get(fresh ? `${url}?_=${Date.now()}` : url, options);
  answered();
  if (!response.ok) {
    await response.body?.cancel();
    if (response.status === 404) return null;
    throw new DesktopUpdateError("network", `Update feed returned HTTP ${response.status}`);
  }
  try {
    const document = await readBody(response, MAX_DOCUMENT_BYTES);
    if (document === null) throw new Error("Release channel document is too long");
    return parseReleaseChannelDocument(JSON.parse(await document.text()), options);
  } catch (error) {
    throw new DesktopUpdateError("invalid-manifest", (error as Error).message);
  }
}

/**
 * Follows redirects itself: on a way over plain HTTP anybody could name another file and its digest, and lead back to an
 * address that looks safe.
 */
async function get(address: string, rule: ReleaseAddressRule): Promise<Response> {
  const signal = AbortSignal.timeout(TIME_LIMIT_MS);
  let url = releaseUrl(address, rule);
  for (let redirects = 0; url; redirects += 1) {
    const headers = { accept: "application/json" };
    const response = await fetch(url, { headers, cache: "no-store", redirect: "manual", signal });
    const target = response.status >= 300 && response.status < 400 ? response.headers.get("location") : null;
    if (target === null || redirects === MAX_REDIRECTS) return response;
    await response.body?.cancel();
    url = releaseUrl(URL.parse(target, url)?.href, rule);
  }
  throw new DesktopUpdateError("network", "Update feed must use HTTPS without embedded credentials");
}
