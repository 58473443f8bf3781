import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";

// A call to a drive that does not answer keeps its thread for good, and all files have only four. Windows takes the
// number from whoever starts the program.
process.env.UV_THREADPOOL_SIZE ??= "32";
// `npm start` has switched it on already, for this file too; it is not meant for the programs that we start.
enableCompileCache(join(import.meta.dirname, "..", ".cache", "compiled"));
delete process.env.NODE_COMPILE_CACHE;
// Node waits for this compiler as it exits, and the compiler at times for the main thread: such a process never ends.
setFlagsFromString("--no-concurrent-sparkplug");
const { startApplication } = await import("./app/application.ts");

startApplication().catch((error) => {
  console.error("[TavoAgent] Failed to start:", error);
  process.exit(1);
});
