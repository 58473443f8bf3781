// Appends the body of every request to the file it is started with, and answers when the disk has it.
import { open } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

const file = await open(process.argv[2] as string, "a");
const server = createServer(async (request, response) => {
  await file.write(Buffer.concat(await request.toArray()));
  await file.sync();
  response.end();
});
server.listen(0, "127.0.0.1", () => {
  process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
