import { enableCompileCache } from "node:module";
import { join } from "node:path";

// `npm start` has switched it on already, for this file too; it is not meant for the programs that we start.
enableCompileCache(join(import.meta.dirname, "..", ".cache", "compiled"));
delete process.env.NODE_COMPILE_CACHE;
const { startApplication } = await import("./app/application.ts");

startApplication().catch((error) => {
  console.error("[TavoAgent] Failed to start:", error);
  process.exit(1);
});
