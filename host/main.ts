import { enableCompileCache } from "node:module";

// Everything else is loaded from here on, so that the next start finds it compiled.
enableCompileCache();
const { startApplication } = await import("./app/application.ts");

startApplication().catch((error) => {
  console.error("[TavoAgent] Failed to start:", error);
  process.exit(1);
});
