import { webUrl } from "@quillmoor/app-host-protocol/web-url";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import type { PermissionAsk, PermissionPolicy } from "@quillmoor/desktop-runtime/contract/partition";
import type { AskingDocument, BrowserPermissionPolicy } from "./browser-permission-policy.ts";

/** As in any browser, this needs nobody's answer: the engine lets only a page copy that was just used. */
const COPYING = "clipboard-sanitized-write";

/** Judges what pages in the browser's tabs ask for. A failure, wherever it comes from, allows nothing. */
export function guestPermissions(
  documentOf: (page: Page) => AskingDocument | undefined,
  decisions: BrowserPermissionPolicy,
): PermissionPolicy {
  return {
    async request(ask) {
      const { page } = ask;
      const document = documentOf(page);
      const origin = askingOrigin(ask);
      const kinds = permissionKinds(ask);
      if (document === undefined || origin === null || kinds.length === 0) return false;
      if (ask.permission === COPYING) return true;
      const { storagePath } = page.partition;
      try {
        const answers = await Promise.all(kinds.map((kind) => decisions.request(storagePath, origin, kind, document)));
        return !document.left.aborted && answers.every((allowed) => allowed);
      } catch (error) {
        console.error("[quillmoor browser] A site's request was refused:", error);
        return false;
      }
    },
    check(ask) {
      const { page } = ask;
      const origin = askingOrigin(ask);
      const kinds = permissionKinds(ask);
      if (documentOf(page) === undefined || origin === null || kinds.length === 0) return false;
      if (ask.permission === COPYING) return true;
      try {
        return kinds.every((kind) => decisions.check(page.partition.storagePath, origin, kind));
      } catch {
        return false;
      }
    },
  };
}

/** The site of a web page; null for any other page. */
export function originOf(url: string): string | null {
  return webUrl(url)?.origin ?? null;
}

/** A frame of another site can't ask in the page's name. */
function askingOrigin({ page, url }: PermissionAsk): string | null {
  const origin = originOf(page.url());
  return origin === originOf(url) ? origin : null;
}

function permissionKinds({ permission, mediaTypes = [] }: PermissionAsk): string[] {
  if (permission !== "media") return [permission];
  return mediaTypes.map((type) => (type === "video" ? "camera" : "microphone"));
}
