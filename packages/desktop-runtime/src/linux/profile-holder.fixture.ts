import { takeProfile } from "./profile.ts";

/** Takes the profile, tells of each launch that it hears of, and ends when its standard input does. */
const [directory = "", endpoint = "", mode] = process.argv.slice(2);
const release = await takeProfile(directory, endpoint, (argv) => {
  console.log(JSON.stringify({ launched: argv.slice(3) }));
  return mode === "quitting";
});
console.log(JSON.stringify({ has: release !== null }));
if (release === null) process.exit();
process.stdin.on("end", () => process.exit()).resume();
