// Runs in the host before its own code when that is tested under Wine. Replaces what Wine lacks: the IPC channel to the
// test, and signals.
const net = require("node:net");
const { isMainThread } = require("node:worker_threads");

// Worker threads load this file too, but by then the main thread has prepared everything.
if (isMainThread) prepare();

function prepare() {
  // Wine sets other paths for the user's folders than the test has chosen.
  const home = process.env.TAVO_USER_FOLDER;
  delete process.env.TAVO_USER_FOLDER;
  process.env.USERPROFILE = home;
  process.env.APPDATA = `${home}\\AppData\\Roaming`;
  process.env.LOCALAPPDATA = `${home}\\AppData\\Local`;

  // Wine supports this only in part, and the call would fail.
  net.Socket.prototype.setKeepAlive = function () {
    return this;
  };
  const control = net.connect(Number(process.env.TAVO_CONTROL_PORT), "127.0.0.1").unref();
  delete process.env.TAVO_CONTROL_PORT;
  control.on("data", () => process.emit("SIGTERM"));
  control.on("error", () => {});
  // The connection closes when the test has killed the launcher. The host then ends as if it had been killed itself.
  control.on("close", () => process.reallyExit(137));
  process.send = (message) => control.write(`${JSON.stringify(message)}\n`);
}
