import {
  buildReleaseChannelUrl,
  parseReleaseChannelDocument,
  type ReleaseAddressRule,
  type ReleaseChannelDocument,
  type ReleaseChannelName,
  releaseUrl,
} from "@quillmoor/app-host-protocol/release-channel";
import { DesktopUpdateError } from "./desktop-update-state.ts";

const TIME_LIMIT_MS = 15_000;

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
  const url = releaseUrl(buildReleaseChannelUrl(channel, options.releasesOrigin), options);
  if (!url) throw new DesktopUpdateError("network", "Update feed must use HTTPS without embedded credentials");
  if (fresh) url.search = `_=${Date.now()}`;
  const response = await fetch(url, {
    headers: { accept: "application/json" },
    cache: "no-store",
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  });
  answered();
  if (!response.ok) {
    await response.body?.cancel();
    if (response.status === 404) return null;
    throw new DesktopUpdateError("network", `Update feed returned HTTP ${response.status}`);
  }
  try {
    return parseReleaseChannelDocument(await response.json(), options);
  } catch (error) {
    throw new DesktopUpdateError("invalid-manifest", (error as Error).message);
  }
}
