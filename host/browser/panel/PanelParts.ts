import type { LiveTabLimit } from "./LiveTabLimit.ts";
import type { PanelScreen } from "./PanelScreen.ts";
import type { TabPages } from "./TabPages.ts";
import type { Workbenches } from "./Workbenches.ts";

/** What the operations on one window's browser panel work with. */
export interface PanelParts {
  workbenches: Workbenches;
  screen: PanelScreen;
  pages: TabPages;
  limit: LiveTabLimit;
}
