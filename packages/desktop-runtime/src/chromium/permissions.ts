import type { Protocol } from "devtools-protocol";
import type { PermissionAsk } from "../contract/partition.ts";
import { pageScript } from "../page-script.ts";
import type { EnginePage } from "./page.ts";
import type { PageDocument } from "./page-document.ts";
import type { EnginePartition } from "./partition.ts";
import { firstWord } from "./pieces.ts";
import type { Session } from "./pipe-client.ts";

type Asked = Pick<PermissionAsk, "permission" | "mediaTypes">;

/** The engine's permissions, each with what the desktop calls it. */
const PERMISSIONS: [Protocol.Browser.PermissionDescriptor, Asked][] = [
  [{ name: "microphone" }, { permission: "media", mediaTypes: ["audio"] }],
  [{ name: "camera" }, { permission: "media", mediaTypes: ["video"] }],
  [{ name: "geolocation" }, { permission: "geolocation" }],
  [{ name: "notifications" }, { permission: "notifications" }],
  [{ name: "clipboard-write", allowWithoutSanitization: false }, { permission: "clipboard-sanitized-write" }],
];

/**
 * The engine refuses whatever isn't granted, and asks nobody. So what the policy allows is granted before a page uses it:
 * what it remembers with each new document, the rest when the page asks.
 */
export async function followPermissions(page: EnginePage, session: Session): Promise<void> {
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== session.targetId || !/^https?:/.test(frame.url)) return;
    for (const [descriptor, asked] of PERMISSIONS) {
      const held = page.partition.permissions?.check({ page, url: frame.url, ...asked }) ?? false;
      void set(session, frame.url, descriptor, held);
    }
  });
  permissionScript ??= pageScript(import.meta.url, "permissions");
  await session.send("Page.addScriptToEvaluateOnNewDocument", { source: permissionScript });
}

let permissionScript: string | undefined;

/** Answers the script in the page, which waits with its real call. */
export function answerPermissions(page: EnginePage, document: PageDocument): void {
  document.on("permission", async (rest) => {
    const [id, text] = firstWord(rest);
    const asked = JSON.parse(text) as Asked;
    const allowed = await decide({ page, url: document.url, ...asked });
    if (allowed) await grant(await page.session, document.url, asked);
    document.say("permission", id);
  });
}

async function decide(ask: PermissionAsk): Promise<boolean> {
  const { permissions } = ask.page.partition as EnginePartition;
  try {
    return (await permissions?.request(ask)) ?? false;
  } catch {
    // A policy that fails allows nothing.
    return false;
  }
}

async function grant(session: Session, url: string, asked: Asked): Promise<void> {
  const granted = PERMISSIONS.filter(
    ([, { permission, mediaTypes }]) =>
      permission === asked.permission && (mediaTypes === undefined || asked.mediaTypes?.includes(mediaTypes[0]!)),
  );
  await Promise.all(granted.map(([descriptor]) => set(session, url, descriptor, true)));
}

/** Never "denied": sites that read it don't ask any more. */
async function set(session: Session, url: string, permission: Protocol.Browser.PermissionDescriptor, held: boolean) {
  const { origin } = new URL(url);
  await session
    .parent!.send("Browser.setPermission", { permission, origin, setting: held ? "granted" : "prompt" })
    .catch(() => {}); // The engine has ended.
}
