const SILENCE_MS = 5000;

/**
 * What comes in through a pipe, to its end or until it is no longer wanted. Some callers leave theirs open and write
 * nothing, so a long silence at its beginning ends it too.
 */
export async function pipedText(stop: AbortSignal): Promise<string> {
  const { stdin } = process;
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  const silence = setTimeout(end, SILENCE_MS);
  let text = "";
  stdin.setEncoding("utf8");
  stdin.on("data", (piece) => {
    text += piece;
    clearTimeout(silence);
  });
  stdin.once("end", end).once("error", end);
  stop.addEventListener("abort", () => end());
  await ended;
  clearTimeout(silence);
  stdin.destroy();
  return text;
}
