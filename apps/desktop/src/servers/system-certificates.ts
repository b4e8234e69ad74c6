import { getCACertificates, setDefaultCACertificates } from "node:tls";

let trusted = false;

/**
 * From now on this process trusts whom the system trusts, as the browser does: a company may have an authority of its
 * own. That takes a moment, which no start should wait for.
 */
export function trustSystemCertificates(): void {
  if (trusted) return;
  trusted = true;
  // Many are in both lists, and each would be read twice.
  setDefaultCACertificates([...new Set([...getCACertificates("default"), ...getCACertificates("system")])]);
}
