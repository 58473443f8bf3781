import type { LiveTabLimit } from "./LiveTabLimit.ts";
import type { PanelScreen } from "./PanelScreen.ts";
import type { TabPages } from "./TabPages.ts";
import type { Workbenches } from "./Workbenches.ts";

/** What the operations of one window's panel work on. */
export interface PanelParts {
  workbenches: Workbenches;
  screen: PanelScreen;
  pages: TabPages;
  limit: LiveTabLimit;
}
