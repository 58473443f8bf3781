import { SquarePen } from "lucide-react";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { openNewConversation } from "../openConversation.ts";
import { ConversationSections } from "./ConversationSections.tsx";
import { SidebarBrand } from "./SidebarBrand.tsx";
import { SidebarFooter } from "./SidebarFooter.tsx";
import { useSidebarResize } from "./useSidebarResize.ts";
import { ViewEntries } from "./ViewEntries.tsx";

/** The left column of the window. When it is collapsed, the user can still drag its edge to open it. */
export function Sidebar() {
  const { t } = useI18n();
  const { width, collapsed, isDragging, armed, handle } = useSidebarResize();
  return (
    <div
      className={classNames("relative shrink-0", !isDragging && "transition-[width] duration-220 ease-out")}
      style={{ width: collapsed ? 8 : width }}
    >
      <div className="h-full overflow-hidden">
        <nav
          inert={collapsed}
          className={classNames(
            "flex h-full flex-col pr-2.5 pl-2 pt-14 pb-2 transition-opacity duration-120",
            (collapsed || armed) && "opacity-40",
          )}
          // While the column closes, its rows keep their width instead of being squeezed.
          style={{ width }}
        >
          <SidebarBrand />
          <Button
            variant="outline"
            className="my-3 w-full justify-start px-2.5 font-normal"
            onClick={openNewConversation}
          >
            <SquarePen size={15} className="text-accent" />
            {t.sidebar.newTask}
          </Button>
          <ViewEntries />
          <ConversationSections />
          <SidebarFooter />
        </nav>
      </div>
      <div
        {...handle}
        title={t.sidebar.resize}
        className="absolute inset-y-0 -right-1 z-1 w-2 cursor-col-resize touch-none after:absolute after:inset-y-2 after:left-1/2 after:w-0.5 after:rounded-full hover:after:bg-border-strong"
      />
    </div>
  );
}
