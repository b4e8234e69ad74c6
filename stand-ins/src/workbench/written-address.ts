/**
 * The address that a person means by what they have written. Of a public name alone, it is the secure page. With a port, a
 * number or a name of their own network, it is mostly a program that has none.
 */
export function writtenAddress(text: string): string {
  const address = text.trim();
  // What stands before a port is a host.
  if (/^[a-z][a-z0-9+.-]*:(?!\d)/i.test(address)) return address;
  const [host = ""] = address.split(/[/?#]/, 1);
  const isPublicName = /\.(?!local)[^.:\d][^.:]*$/i.test(host);
  return `${isPublicName ? "https" : "http"}://${address}`;
}
