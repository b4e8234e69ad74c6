import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import { sha256Hex } from "@quillmoor/encoding/digests";

/** Where a remote server's cookies and storage lie, for its windows and the sign-in alike. Its pages get no permission. */
export function serverPartition(runtime: DesktopRuntime, origin: string): Partition {
  return runtime.partition(`persist:quillmoor-server-${sha256Hex(origin)}`);
}

/** Where a server has its execution interface. */
export function appserverUrl(origin: string): string {
  return `${origin}/appserver`;
}

/** What the server's execution interface gets as its cookie header. */
export async function readServerCookies(partition: Partition, origin: string): Promise<string> {
  const cookies = await partition.cookies(appserverUrl(origin));
  return cookies.map(({ name, value }) => `${name}=${value}`).join("; ");
}
