// Draws what lies over a window's own page: the picture of a web view, and child frames. Loaded when the first of them
// is needed.
import { startChildFrames } from "./childFrames.ts";
import { startStage } from "./stage.ts";

startStage();
startChildFrames();
