// Answers every request with all SKILL.md files below the folder that is given as the first argument.
import { readdir, readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";

const folder = process.argv[2] as string;
const server = createServer(async (_request, response) => {
  const paths = (await readdir(folder)).map((name) => join(folder, name, "SKILL.md"));
  const files = await Promise.all(
    paths.map(async (path) => ({ path, content: await readFile(path, "utf8") })),
  );
  response.end(JSON.stringify(files));
});
server.listen(0, "127.0.0.1", () =>
  process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`),
);
