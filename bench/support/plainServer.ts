// Answers every request with the text that is given as the first argument.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

const body = process.argv[2] as string;
const server = createServer((_request, response) => {
  response.writeHead(200, {
    "Content-Type": "application/json; charset=utf-8",
    "Content-Length": Buffer.byteLength(body),
  });
  response.end(body);
});
server.listen(0, "127.0.0.1", () => {
  process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
});
