import type { Protocol } from "devtools-protocol";
import { type DevToolsConnection, DevToolsSession } from "./DevToolsConnection.ts";

/** Pages reach any computer by them, whatever their content policy says. */
export const WITHOUT_PEERS = "delete self.RTCPeerConnection; delete self.webkitRTCPeerConnection;";

/** Takes them from a page and from every frame in it, before a script of the frame runs. */
export async function removePeerConnections(
  connection: DevToolsConnection,
  session: DevToolsSession,
): Promise<void> {
  // Frames of other sites have processes, and so sessions, of their own.
  session.on<Protocol.Target.AttachedToTargetEvent>("Target.attachedToTarget", ({ sessionId }) => {
    const frame = new DevToolsSession(connection, sessionId);
    void session.ended.then(() => connection.endSession(sessionId));
    removePeerConnections(connection, frame).catch(() => {});
    frame.post("Runtime.runIfWaitingForDebugger");
  });
  await Promise.all([
    session.send("Page.enable"),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: WITHOUT_PEERS, runImmediately: true }),
    session.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    }),
  ]);
}
