/**
 * What a server answers, or null when it is longer. Counts what arrives: the declared length may be missing, or that of the
 * compressed bytes.
 */
export async function readBody(response: Response, maxBytes: number): Promise<Blob | null> {
  if (Number(response.headers.get("content-length")) > maxBytes) {
    await response.body?.cancel();
    return null;
  }
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > maxBytes) return null;
    chunks.push(chunk);
  }
  return new Blob(chunks);
}
