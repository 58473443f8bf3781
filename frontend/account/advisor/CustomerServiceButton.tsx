/*
 * Draws a small tab at the right edge of the window while the app is in chat mode. Its upper
 * button opens the advisor dialog, and its lower one folds the tab until just the arrow is left.
 * The folded state lives in React state for drawing and is copied to page storage at each toggle,
 * so the next mount starts as the user left it.
 */
import { ChevronLeft, ChevronRight, Headset } from "lucide-react";
import { useState } from "react";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Tooltip } from "../../shell/ui/Tooltip.tsx";
import { openAdvisor } from "../accountDialogs.ts";

/**
 * Holds "1" for folded. Anything else, including a missing entry, counts as unfolded.
 */
const FOLDED_KEY = "tavo-customer-service-folded";

/**
 * A tab on the window's right edge, narrower than the margin beside the composer, so that it never covers the composer.
 * It is hidden while the workbench is open, whose web pages would cover half of it.
 */
export function CustomerServiceButton() {
  const texts = useI18n().t.shellExtras.app;
  const isInChat = useSettingsStore(({ viewMode }) => viewMode === "chat");
  // Passing a function makes React read the storage at mount and not again at each render.
  const [isFolded, setFolded] = useState(() => pageStorage.getItem(FOLDED_KEY) === "1");
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // at each render.
  if (!isInChat) return null;
  const toggle = () => {
    // `isFolded` still has the value from before the click, so an unfolded tab stores "1" here.
    pageStorage.setItem(FOLDED_KEY, isFolded ? "0" : "1");
    setFolded(!isFolded);
  };
  const toggleLabel = isFolded ? texts.expandCustomerService : texts.collapseCustomerService;
  return (
    <aside
      aria-label={texts.customerServiceLabel}
      className="fixed in-[body:has(.workbench-sheet)]:hidden right-0 bottom-8 z-10 flex flex-col overflow-hidden rounded-l-row border border-border border-r-0 bg-card shadow-menu"
    >
      {!isFolded && (
        <Tooltip label={texts.customerServiceGreeting} side="left">
          <button
            type="button"
            aria-label={texts.customerServiceLabel}
            className="grid h-9 w-5.75 place-items-center border-border border-b text-accent -outline-offset-2 hover:bg-hover"
            onClick={openAdvisor}
          >
            <Headset size={16} />
          </button>
        </Tooltip>
      )}
      <Tooltip label={toggleLabel} side="left">
        <button
          type="button"
          aria-label={toggleLabel}
          className="grid h-6 place-items-center text-muted -outline-offset-2 hover:bg-hover"
          onClick={toggle}
        >
          {isFolded ? <ChevronLeft size={12} /> : <ChevronRight size={12} />}
        </button>
      </Tooltip>
    </aside>
  );
}
