import { PanelLeft, Search, SquarePen } from "lucide-react";
import { useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { openNewConversation } from "../openConversation.ts";
import { TaskSearchOverlay } from "./TaskSearchOverlay.tsx";

/** Buttons at the window's upper left. They are there even when the sidebar is hidden. */
export function TitleBarActions() {
  const { t } = useI18n();
  const collapsed = useSettingsStore((state) => state.sidebarCollapsed);
  const [isSearching, setSearching] = useState(false);
  return (
    <div data-sidebar-collapsed={collapsed} className="title-bar-actions">
      <IconButton
        label={collapsed ? t.sidebar.show : t.sidebar.hide}
        onClick={() => useSettingsStore.getState().toggleSidebar()}
      >
        <PanelLeft size={17} />
      </IconButton>
      {collapsed ? (
        <IconButton label={t.sidebar.newTask} onClick={openNewConversation}>
          <SquarePen size={16} />
        </IconButton>
      ) : (
        <IconButton
          label={t.sidebar.searchTasks}
          aria-expanded={isSearching}
          className="aria-expanded:bg-hover aria-expanded:text-primary"
          onClick={() => setSearching(!isSearching)}
        >
          <Search size={16} />
        </IconButton>
      )}
      <TaskSearchOverlay open={isSearching} onClose={() => setSearching(false)} />
    </div>
  );
}
