// Draws what stands above a window's own page: a web view, and child frames. Runs when the first is needed.
import { startChildFrames } from "./childFrames.ts";
import { startStage } from "./stage.ts";

startStage();
startChildFrames();
