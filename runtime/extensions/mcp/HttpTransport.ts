import {
  INTERNAL_ERROR,
  isJSONRPCRequest,
  ProtocolError,
  StreamableHTTPClientTransport,
} from "@modelcontextprotocol/client";

const BROKEN_OFF = "The connection broke off before the server had answered";

/**
 * When the stream with a call's answer breaks off, the MCP package lets the call wait until its time limit. This
 * transport fails the call at once.
 */
export class HttpTransport extends StreamableHTTPClientTransport {
  override send(...[message, options]: Parameters<StreamableHTTPClientTransport["send"]>): Promise<void> {
    if (!isJSONRPCRequest(message) || !message.method.startsWith("tools/"))
      return super.send(message, options);
    // The stream also ends after a normal answer. The client then ignores this error, since it has the answer.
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
