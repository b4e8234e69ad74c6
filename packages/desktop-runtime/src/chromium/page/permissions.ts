import type { Protocol } from "devtools-protocol";
import type { Page } from "../../contract/page.ts";
import type { Partition, PermissionAsk, PermissionPolicy } from "../../contract/partition.ts";
import { pageScript } from "../../page-script.ts";
import type { Engine } from "../engine/engine.ts";
import type { Session } from "../engine/pipe-client.ts";
import { firstWord } from "../page-world/pieces.ts";
import type { PageDocument } from "./page-document.ts";

type Asked = Pick<PermissionAsk, "permission" | "mediaTypes">;

/** A page whose partition says what it may do. */
interface JudgedPage extends Page {
  readonly partition: Partition & {
    readonly permissions: PermissionPolicy | null;
    withOwnPage(action: () => Promise<void>): Promise<void>;
  };
  readonly engine: Promise<Engine>;
  readonly session: Promise<Session>;
}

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
export async function followPermissions(page: JudgedPage, session: Session): Promise<void> {
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== session.targetId || !/^https?:/.test(frame.url)) return;
    const { origin } = new URL(frame.url);
    for (const [descriptor, asked] of PERMISSIONS) {
      const held = page.partition.permissions?.check({ page, url: frame.url, ...asked }) ?? false;
      void set(page, origin, descriptor, held);
    }
  });
  permissionScript ??= pageScript(import.meta.url, "permissions");
  await session.send("Page.addScriptToEvaluateOnNewDocument", { source: permissionScript });
}

let permissionScript: string | undefined;

/** A page that asks again and again, while the person thinks, would else fill the memory. */
const MAX_OPEN_REQUESTS = 100;

/** Answers the script in the page, which waits with its real call. */
export function answerPermissions(page: JudgedPage, document: PageDocument): void {
  let open = 0;
  document.on("permission", async (rest) => {
    const [id, text] = firstWord(rest);
    const asked = parseAsked(text);
    if (asked === null || open === MAX_OPEN_REQUESTS) return;
    open++;
    const allowed = await decide(page.partition.permissions, { page, url: document.url, ...asked });
    if (allowed) await grant(page, document.url, asked);
    open--;
    document.say("permission", id);
  });
}

/** Null for what our script never asks: any code of the page may try. */
function parseAsked(text: string): Asked | null {
  try {
    const { permission, mediaTypes } = JSON.parse(text) as { permission?: unknown; mediaTypes?: unknown };
    if (permission !== "media")
      return PERMISSIONS.map(([, asked]) => asked).find((asked) => asked.permission === permission) ?? null;
    const types = (["audio", "video"] as const).filter((type) => (mediaTypes as unknown[]).includes(type));
    return types.length === 0 ? null : { permission, mediaTypes: types };
  } catch {
    return null;
  }
}

async function decide(policy: PermissionPolicy | null, ask: PermissionAsk): Promise<boolean> {
  try {
    return (await policy?.request(ask)) ?? false;
  } catch {
    // A policy that fails allows nothing.
    return false;
  }
}

async function grant(page: JudgedPage, url: string, asked: Asked): Promise<void> {
  const granted = PERMISSIONS.filter(
    ([, { permission, mediaTypes }]) =>
      permission === asked.permission && (mediaTypes === undefined || asked.mediaTypes?.includes(mediaTypes[0]!)),
  );
  const { origin } = new URL(url);
  await Promise.all(granted.map(([descriptor]) => set(page, origin, descriptor, true)));
}

/** Never "denied": sites that read it don't ask any more. */
async function set(page: JudgedPage, origin: string, permission: Protocol.Browser.PermissionDescriptor, held: boolean) {
  const request = { permission, origin, setting: held ? "granted" : "prompt" } as const;
  // Whoever was just used may copy in any browser.
  const before = permission.name === "clipboard-write" ? "granted" : "prompt";
  try {
    const engine = await page.engine;
    const withOwnPage = (action: () => Promise<void>) => page.partition.withOwnPage(action);
    await engine.setPermission(await page.session, request, before, withOwnPage);
  } catch {
    // The engine has ended.
  }
}
