import "./styles/main.css";
import { bootRenderer } from "./app/bootRenderer.tsx";
import { logFileBackend } from "./shell/logging/logFileBackend.ts";
import { configureLoggerPersistence } from "./shell/logging/logger.ts";
import { logUncaught } from "./shell/logging/logUncaught.ts";

configureLoggerPersistence(logFileBackend);
logUncaught();
void bootRenderer();
