// Tokenising an assistant's text, which happens again at every streamed piece, against the library without extensions.
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { Marked } from "marked";
import { assistantMarkdown, userMessageMarkdown } from "./markdown.ts";

/**
 * Shares `gfm` and `breaks` with the chat's own instances, so that the times differ by what those
 * add to the library.
 */
const plain = new Marked({ gfm: true, breaks: true });

/**
 * The blank line at its end keeps the copies that `repeat` makes apart as paragraphs.
 */
const ORDINARY = `The parser reads the file once, and it keeps **every line** that it can't explain. I have
added a test for that, and _another_ for the empty file; both pass on this machine.

- run \`npm test\` before you merge
- see [the notes](docs/notes.md) for what is left

When the table is full, the oldest row makes room, so nothing ever waits. That costs one more read
for each write, which nobody will notice below a few thousand rows.

`;

/**
 * "[INFO]" closes on its own line, so each line begins like JSON and is refused.
 */
const LOG = "[INFO] Compiling 12 source files to target/classes\n";
/**
 * Written as one line, this makes `candidate` follow the brackets to the very end before it can
 * refuse.
 */
const RECORDS = Array.from({ length: 16_000 }, (_, id) => ({ id, tags: ["a", `b${id}`], at: [id, id + 1] }));

// `repeat` drops the fraction of its count, so the ordinary texts are at most as long as named. In
// the records that are cut off, a string is still open at the line feed, which ends the search for
// the closing brace there.
for (const [what, text, limit] of [
  ["20 KB of ordinary text", ORDINARY.repeat(20_000 / ORDINARY.length), 1.6],
  ["200 KB of ordinary text", ORDINARY.repeat(200_000 / ORDINARY.length), 1.6],
  ["5,000 paragraphs with $$", "It costs $$ at least.\n\n".repeat(5000), 3],
  ["5,000 open braces", "A set begins with { and goes on for a while.\n\n".repeat(5000), 3],
  ["5,000 lines of a log", '2027-01-01 10:00 level="info" It *may* rain\n'.repeat(5000), 3],
  ["20,000 lines that begin with a bracket", LOG.repeat(20_000), 3],
  ["5,000 records that are cut off", '{"level":"info","message":"It *may* rain and\n\n'.repeat(5000), 3],
  ["800 KB of JSON in one line", JSON.stringify(RECORDS), 3],
  ["10,000 headings without blank lines", "# Heading\nText\n".repeat(10_000), 4],
  ["a line of 10,000 addresses", "http://a.example ".repeat(10_000), 3],
] as const) {
  for (const [whose, markdown] of [
    ["an assistant", assistantMarkdown],
    ["a user", userMessageMarkdown],
  ] as const) {
    await reportComparedTimes(
      `${what} from ${whose}`,
      () => markdown.lexer(text),
      () => plain.lexer(text),
      "the library alone",
      limit,
    );
  }
}
