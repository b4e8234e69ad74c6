/** The hosts on which plain HTTP never leaves this machine, as a parsed address names them. */
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

/** A web address without user name and password, or null. Which hosts are welcome is for the caller to say. */
export function webUrl(text: unknown): URL | null {
  const url = typeof text === "string" ? URL.parse(text) : null;
  if (!url || (url.protocol !== "https:" && url.protocol !== "http:")) return null;
  return url.username === "" && url.password === "" ? url : null;
}

/** Whether what is sent there can be read on the way by nobody else. */
export function isSecureOrLoopback(url: URL): boolean {
  return url.protocol === "https:" || (url.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname));
}
