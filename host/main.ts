import { startApplication } from "./app/application.ts";
import { log } from "./app/log.ts";

startApplication().catch((error) => {
  log("TavoAgent", "Failed to start:", error);
  process.exit(1);
});
