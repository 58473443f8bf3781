import { createInterface } from "node:readline";

// An MCP server that goes wrong in the way that its argument names.
const fault = process.argv[2];

if (fault === "exits") {
  console.error(`Starting…\nThe key ${process.env.API_KEY} has expired`);
  process.exit(3);
}

/** Fails so deep in its code that Node prints as many lines about the place as it ever does. */
function failWithin(depth: number): void {
  if (depth === 0) throw new Error("SHOP_ID is missing");
  failWithin(depth - 1);
}
if (fault === "throws") failWithin(10);

let pages = 0;

function answerTo(method: string, params: { protocolVersion?: string }): object | undefined {
  if (fault === "mute") return undefined;
  if (method === "initialize") {
    const serverInfo = { name: "faulty", version: "1" };
    return { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo };
  }
  if (method === "tools/list") {
    const nextCursor = { "same-page": "again", "endless-pages": `page-${++pages}` }[String(fault)];
    return { tools: [{ name: "work", inputSchema: { type: "object" } }], nextCursor };
  }
  if (fault === "dies") {
    console.error("Out of memory");
    process.exit(9);
  }
  if (fault === "hangs") for (;;) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
  const page = Buffer.from("<html>502 Bad Gateway</html>").toString("base64");
  const text = "行\n".repeat(5_000);
  return {
    content: [
      { type: "image", data: page, mimeType: "image/png" },
      { type: "text", text },
    ],
  };
}

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params = {} } = JSON.parse(line);
  const result = id === undefined ? undefined : answerTo(method, params);
  if (result) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
}
