// Unpacks the tests' engine into the temporary directory of this process, which is where its package puts everything.
import { fileURLToPath } from "node:url";
import { inflate } from "@sparticuz/chromium";

const archives = new URL("../bin/", import.meta.resolve("@sparticuz/chromium"));
for (const name of ["chromium.br", "fonts.tar.br", "al2023.tar.br"]) {
  await inflate(fileURLToPath(new URL(name, archives)));
}
