import type { Protocol } from "devtools-protocol";
import { type DevToolsConnection, DevToolsSession } from "./DevToolsConnection.ts";

/** Removes WebRTC, with which a page could connect to any computer, whatever its content security policy says. */
export const WITHOUT_PEERS = "delete self.RTCPeerConnection; delete self.webkitRTCPeerConnection;";

/** Removes WebRTC from a page and all its frames, before any script in them runs. */
export async function removePeerConnections(
  connection: DevToolsConnection,
  session: DevToolsSession,
): Promise<void> {
  // Frames of other sites run in their own processes, so each needs its own session.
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
