import {
  INTERNAL_ERROR,
  isJSONRPCRequest,
  ProtocolError,
  StreamableHTTPClientTransport,
} from "@modelcontextprotocol/client";

const BROKEN_OFF = "The connection broke off before the server had answered";

/** The package lets a call whose stream has broken off wait until its time is up. This one fails it at once. */
export class HttpTransport extends StreamableHTTPClientTransport {
  override send(...[message, options]: Parameters<StreamableHTTPClientTransport["send"]>): Promise<void> {
    if (!isJSONRPCRequest(message) || !message.method.startsWith("tools/"))
      return super.send(message, options);
    // The client ignores a second answer to a request.
    const onRequestStreamEnd = () =>
      this.onmessage?.({
        jsonrpc: "2.0",
        id: message.id,
        error: { code: INTERNAL_ERROR, message: BROKEN_OFF },
      });
    return super.send(message, { ...options, onRequestStreamEnd });
  }
}

export function hasBrokenOff(error: unknown): boolean {
  return error instanceof ProtocolError && error.message.endsWith(BROKEN_OFF);
}
