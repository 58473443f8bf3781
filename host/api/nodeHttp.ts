/** Node's HTTP module. An `import` would also load the browser-like `WebSocket` in it, which holds up every start. */
export const { createServer, STATUS_CODES } = process.getBuiltinModule("node:http");
