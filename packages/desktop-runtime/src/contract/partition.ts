import type { Off } from "./events.ts";
import type { Page } from "./page.ts";

export interface Partition {
  readonly storagePath: string;
  userAgent(): Promise<string>;
  /** HttpOnly ones too, always in the same order. */
  cookies(url: string): Promise<{ name: string; value: string }[]>;
  /** Path "/", this host, this session. */
  setCookie(cookie: {
    url: string;
    name: string;
    value: string;
    httpOnly: boolean;
    sameSite: "strict" | "lax";
  }): Promise<void>;
  onCookieChange(listener: () => void): Off;
  /** With its cookies; a redirect is the answer. */
  fetch(url: string, options: { headers: Record<string, string>; signal: AbortSignal }): Promise<Response>;
  /** Cookies, storage and cache. */
  clear(): Promise<void>;
  /** The last one counts; without one all is refused. */
  setPermissions(policy: PermissionPolicy): void;
}

export interface PermissionAsk {
  page: Page;
  permission: string;
  url: string;
  mediaTypes?: ("audio" | "video")[];
}

export interface PermissionPolicy {
  request(ask: PermissionAsk): boolean | Promise<boolean>;
  check(ask: PermissionAsk): boolean;
}
