import { Copy, Minus, Square, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { BrowserWindowState, StandaloneWindowBridge } from "../../../shared/browserWindows.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { ToastContainer } from "../../shell/toasts/ToastContainer.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { BrowserPanel } from "../panel/BrowserPanel.tsx";

/** In this window, the host puts a different object under this name than in the main window, hence the cast. */
const ownWindow = window.__TAVOAGENT_BROWSER_WINDOW__ as StandaloneWindowBridge | undefined;

export function StandaloneBrowserApp() {
  const texts = useTexts(browserTexts);
  return (
    <main className="flex h-full">
      <title>{texts.window.title}</title>
      <BrowserPanel
        showTabs
        showMenu={false}
        windowControls={<StandaloneBrowserWindowControls />}
        onTitleBarDoubleClick={() => void ownWindow?.toggleMaximize()}
      />
      <ToastContainer />
    </main>
  );
}

/** The window's buttons for full screen, where the system's own frame with its buttons is missing. */
function StandaloneBrowserWindowControls() {
  const { window: labels } = useTexts(browserTexts);
  const [state, setState] = useState<BrowserWindowState>();
  useEffect(() => {
    ownWindow?.getState().then(setState, () => {});
    return ownWindow?.onStateChanged(setState);
  }, []);
  if (!state?.isFullScreen) return null;
  const looks = "h-full w-11 rounded-none";
  return (
    <div className="-mr-1.5 flex h-full">
      <IconButton label={labels.minimize} className={looks} onClick={() => void ownWindow?.minimize()}>
        <Minus size={15} />
      </IconButton>
      <IconButton
        label={state.isMaximized ? labels.restore : labels.maximize}
        className={looks}
        onClick={() => void ownWindow?.toggleMaximize()}
      >
        {state.isMaximized ? <Copy size={13} /> : <Square size={13} />}
      </IconButton>
      <IconButton
        label={labels.close}
        className={`${looks} hover:bg-[#c62f2f] hover:text-[#fff]`}
        onClick={() => void ownWindow?.close()}
      >
        <X size={16} />
      </IconButton>
    </div>
  );
}
