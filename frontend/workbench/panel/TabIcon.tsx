/*
 * Chooses the picture in front of a tab's title. Tabs of a web page hand over to `PageIcon`, which
 * follows the page's loading state. The others get a fixed icon or one by the name of the file
 * they show.
 */
import { Folder, Globe, LoaderCircle, MessageSquareText, TriangleAlert } from "lucide-react";
import { useState } from "react";
import type { BrowserTabState, WorkbenchTab } from "../../../shared/browserPanel.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { isBlank } from "../../browser/panel/tabLabels.ts";
import { workspaceIconTheme } from "../icons/workspaceIconTheme.ts";
import { shownFileOf } from "./shownFileOf.ts";

/** If `tab` is a browser tab, `browserTab` is the state of its web page. */
export function TabIcon({ tab, browserTab }: { tab: WorkbenchTab; browserTab?: BrowserTabState }) {
  // The key makes a new favicon address mount a new `PageIcon`, so a failure remembered for the
  // old address does not hide the new picture.
  if (tab.type === "browser") return <PageIcon key={browserTab?.faviconUrl} tab={browserTab} />;
  if (tab.type === "aux") return <MessageSquareText size={15} className="text-muted" />;
  const shownFile = shownFileOf(tab);
  if (!shownFile) return <Folder size={15} className="text-muted" />;
  return <img src={workspaceIconTheme.resolveFile(baseName(shownFile))} alt="" className="file-picture" />;
}

function PageIcon({ tab }: { tab: BrowserTabState | undefined }) {
  const [isBroken, setBroken] = useState(false);
  // Loading is checked before the error, so a failed page that loads again shows the spinner.
  if (tab?.isLoading && !isBlank(tab)) return <LoaderCircle size={15} className="animate-spin text-accent" />;
  if (tab?.loadError) return <TriangleAlert size={15} className="text-danger" />;
  if (!tab?.faviconUrl || isBroken) return <Globe size={15} className="text-muted" />;
  return <img src={tab.faviconUrl} alt="" referrerPolicy="no-referrer" onError={() => setBroken(true)} />;
}
