import { useEffect } from "react";
import { ToolApprovalDialog } from "../chat/approval/ToolApprovalDialog.tsx";
import { ChatView } from "../chat/ChatView.tsx";
import { useShownView } from "../chat/mainViews.ts";
import { OpenChatDialog } from "../chat/OpenChatDialog.tsx";
import { SidePanels } from "../chat/SidePanels.tsx";
import { Sidebar } from "../chat/sidebar/Sidebar.tsx";
import { TitleBarActions } from "../chat/titleBar/TitleBarActions.tsx";
import { TopBar } from "../chat/titleBar/TopBar.tsx";
import { markAppReady } from "../shell/boot/splash.ts";
import { FrontendConfirmationHost } from "../shell/confirmation/FrontendConfirmationHost.tsx";
import { FeatureView } from "../shell/features/FeatureView.tsx";
import { Place } from "../shell/features/Place.tsx";
import { useI18n } from "../shell/i18n/language.ts";
import { ToastContainer } from "../shell/toasts/ToastContainer.tsx";
import { ErrorBoundary } from "../shell/ui/ErrorBoundary.tsx";
import { lateView } from "../shell/ui/lateView.tsx";
import { TooltipProvider } from "../shell/ui/Tooltip.tsx";
import { core } from "./core.ts";
import { features } from "./features.ts";
import { runStartupTasks } from "./startup.ts";

const SystemSettingsView = lateView(
  async () => (await import("../settings/views/SystemSettingsView.tsx")).SystemSettingsView,
);

/** The main window: the sidebar on the left, and beside it the current view with its panels. */
export function App() {
  const { locale } = useI18n();
  useEffect(() => runStartupTasks(core, features, markAppReady), []);
  // The browser chooses fonts, line breaks and the spelling check by the page's `lang`.
  useEffect(() => {
    document.documentElement.lang = locale;
  }, [locale]);
  return (
    <TooltipProvider>
      <TitleBarActions />
      <div className="flex h-full bg-canvas">
        <ErrorBoundary>
          <Sidebar />
        </ErrorBoundary>
        <div className="relative my-2 mr-2 flex min-w-0 flex-1">
          <main className="relative flex min-w-0 flex-1 flex-col overflow-hidden rounded-sheet border border-border bg-surface has-[~[data-covers-chat]]:invisible">
            <TopBar />
            <Centre />
          </main>
          <SidePanels part="panels" />
        </div>
      </div>
      <ErrorBoundary>
        <SystemSettingsView />
      </ErrorBoundary>
      <Place name="dialogs" />
      <OpenChatDialog />
      <ToolApprovalDialog />
      <FrontendConfirmationHost />
      <ToastContainer />
    </TooltipProvider>
  );
}

function Centre() {
  const view = useShownView();
  if (view) return <FeatureView key={view.mode} load={view.load} />;
  return (
    <ErrorBoundary>
      <ChatView />
    </ErrorBoundary>
  );
}
