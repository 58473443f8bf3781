/**
 * Node's HTTP module. An `import` would read all of its exports, and so load the browser-like `WebSocket` among them,
 * which holds up every start.
 */
export const { createServer, STATUS_CODES } = process.getBuiltinModule("node:http");
