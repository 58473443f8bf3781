// A process that reads a stream as fast as possible. Its parent sends it the port and the text to write first. It
// reports "open" at the first byte and "end" when the end mark has arrived.
import { connect } from "node:net";

export const END_MARK = "event: end";

process.on("message", ({ port, greeting }: { port: number; greeting: string }) => {
  const socket = connect(port, "127.0.0.1", () => socket.write(greeting));
  socket.once("data", () => process.send?.("open"));
  let tail = "";
  socket.on("data", (bytes: Buffer) => {
    tail = (tail + bytes.toString("latin1", Math.max(0, bytes.length - 100))).slice(-200);
    if (!tail.includes(END_MARK)) return;
    process.send?.("end");
    socket.destroy();
  });
});
