/** Node's HTTP module. Importing it would load its browser-like half as well, which holds up every start. */
export const { createServer, STATUS_CODES } = process.getBuiltinModule("node:http");
