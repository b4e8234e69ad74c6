import { isIP } from "node:net";
import type { Protocol } from "devtools-protocol";
import { CookieJar, domainMatch, pathMatch } from "tough-cookie";

type EngineCookie = Protocol.Network.Cookie;
type NewCookie = Protocol.Network.CookieParam;

/** What the engine would send to this address, in its order. */
export function cookiesFor(url: string, all: readonly EngineCookie[], portBound: boolean): EngineCookie[] {
  const { hostname, pathname, protocol } = new URL(url);
  const isSecure = protocol === "https:" || protocol === "wss:";
  return all
    .filter(({ domain }) => (domain.startsWith(".") ? domainMatch(hostname, domain.slice(1)) : domain === hostname))
    .filter(({ path }) => pathMatch(pathname, path))
    .filter(({ secure }) => isSecure || !secure)
    .filter(({ sourcePort }) => !portBound || sourcePort === portOf(url))
    .sort((a, b) => b.path.length - a.path.length || (a.name < b.name ? -1 : 1));
}

/** A cookie of one host that lasts as long as the engine. */
export function sessionCookie(cookie: {
  url: string;
  name: string;
  value: string;
  httpOnly: boolean;
  sameSite: "strict" | "lax";
}): NewCookie {
  const sameSite = cookie.sameSite === "strict" ? "Strict" : "Lax";
  return { ...cookie, sameSite, path: "/", sourcePort: portOf(cookie.url) };
}

/** A cookie as a server sets it; null for one that no browser keeps, such as one for somebody else's domain. */
export function cookieFromServer(url: string, header: string): NewCookie | null {
  const cookie = new CookieJar().setCookieSync(header, url, { ignoreError: true });
  if (cookie === undefined) return null;
  const { key: name, value, domain, hostOnly, path, secure, httpOnly } = cookie;
  const expires = cookie.expiryTime();
  return {
    url,
    name,
    value,
    secure,
    httpOnly,
    path: path ?? "/",
    sourcePort: portOf(url),
    ...(hostOnly || isIP(domain ?? "") ? {} : { domain: `.${domain}` }),
    // Who signs out gets a cookie that has expired already.
    ...(expires === undefined || expires === Number.POSITIVE_INFINITY ? {} : { expires: Math.max(0, expires / 1000) }),
    ...sameSite(cookie.sameSite),
  };
}

/** Cookies of the session that has ended, for the next one. */
export function carriedOver(cookies: readonly EngineCookie[]): NewCookie[] {
  return cookies.filter(({ session }) => session).map(({ size, session, expires, ...cookie }) => cookie);
}

function sameSite(value: string | undefined): Pick<NewCookie, "sameSite"> {
  const known = ({ strict: "Strict", lax: "Lax", none: "None" } as const)[value?.toLowerCase() ?? ""];
  return known === undefined ? {} : { sameSite: known };
}

function portOf(url: string): number {
  const { port, protocol } = new URL(url);
  if (port !== "") return Number(port);
  return protocol === "https:" || protocol === "wss:" ? 443 : 80;
}
