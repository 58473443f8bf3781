/*
 * Lays out the window once and starts the startup tasks. TooltipProvider encloses everything, so
 * any part can show tooltips. Settings, confirmations and toasts are siblings of the flex row and
 * therefore take no share of its width.
 */
import { useEffect } from "react";
import { SystemSettingsView } from "./settings/views/SystemSettingsView.tsx";
import { markAppReady } from "./shell/boot/splash.ts";
import { FrontendConfirmationHost } from "./shell/confirmation/FrontendConfirmationHost.tsx";
import { runStartupTasks } from "./shell/startup.ts";
import { ToastContainer } from "./shell/toasts/ToastContainer.tsx";
import { TooltipProvider } from "./shell/ui/Tooltip.tsx";
import { Sidebar } from "./shell/views/Sidebar.tsx";
import { WelcomePane } from "./shell/views/WelcomePane.tsx";

/** The main window: a sidebar on the canvas, and the work on one sheet beside it. */
export function App() {
  // The empty list limits this to one run per mount. Whatever runStartupTasks returns becomes
  // React's cleanup on unmount.
  useEffect(() => runStartupTasks(markAppReady), []);
  return (
    <TooltipProvider>
      <div className="flex h-full bg-canvas">
        <Sidebar />
        <main className="my-2 mr-2 flex min-w-0 flex-1 flex-col rounded-sheet border border-border bg-surface">
          <WelcomePane />
        </main>
      </div>
      <SystemSettingsView />
      <FrontendConfirmationHost />
      <ToastContainer />
    </TooltipProvider>
  );
}
