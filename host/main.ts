import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

// More threads for file access: a call to a drive that does not answer blocks one for good, and by default there are
// only four. On Windows this line comes too late; there, whoever starts the program sets the variable.
process.env.UV_THREADPOOL_SIZE ??= "32";
// `npm start` has already set `NODE_COMPILE_CACHE`, so that this file is cached as well. The variable is removed here,
// because the programs that we start would inherit it.
enableCompileCache(join(import.meta.dirname, "..", ".cache", "compiled"));
delete process.env.NODE_COMPILE_CACHE;
// As Node exits, it waits for this background compiler, which at times waits for the main thread: the process would
// never end.
setFlagsFromString("--no-concurrent-sparkplug");
// Another one waits when memory has to be cleared, which only the main thread does. So that is done before.
process.on("exit", () => {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc()");
});
const { startApplication } = await import("./app/application.ts");

startApplication().catch((error) => {
  console.error("[TavoAgent] Failed to start:", error);
  process.exit(1);
});
