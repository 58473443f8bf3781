// Passes every request on to the server whose address is the first argument, and returns the answer.
import { createServer, request as send } from "node:http";
import type { AddressInfo } from "node:net";

const target = process.argv[2] as string;
const server = createServer((request, response) => {
  const { method, headers } = request;
  const passedOn = send(target + request.url, { method, headers }, (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    answer.pipe(response);
  });
  request.pipe(passedOn);
});
server.listen(0, "127.0.0.1", () => {
  process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
});
