const SILENCE_MS = 5000;

/** What comes in through a pipe. Some callers leave theirs open and write nothing, so a long silence ends it too. */
export async function pipedText(): Promise<string> {
  const { stdin } = process;
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  const silence = setTimeout(end, SILENCE_MS);
  let text = "";
  stdin.setEncoding("utf8");
  stdin.on("data", (piece) => {
    text += piece;
    silence.refresh();
  });
  stdin.once("end", end).once("error", end);
  await ended;
  clearTimeout(silence);
  stdin.destroy();
  return text;
}
