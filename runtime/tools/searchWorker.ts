import { parentPort, workerData } from "node:worker_threads";
import { searchFiles } from "./searchFiles.ts";

parentPort?.postMessage(searchFiles(workerData));
