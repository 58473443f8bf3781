import { ChevronRight, Plus } from "lucide-react";
import { classNames } from "../../shell/classNames.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { rowActions } from "./rowLooks.ts";

export interface SidebarSectionHeaderProps {
  label: string;
  collapsed: boolean;
  onToggle: () => void;
  /** A "+" that shows while the pointer or the focus is in the header. */
  addAction?: { label: string; onClick: () => void };
}

export function SidebarSectionHeader({ label, collapsed, onToggle, addAction }: SidebarSectionHeaderProps) {
  return (
    <div className="group relative">
      <button
        type="button"
        aria-expanded={!collapsed}
        className="flex h-8 w-full items-center gap-1 rounded-row px-2.5 text-left text-muted text-note hover:text-secondary focus-visible:outline-offset-[-2px]"
        onClick={onToggle}
      >
        <span className="truncate tabular-nums">{label}</span>
        <ChevronRight
          size={13}
          className={classNames(
            "opacity-0 transition duration-120 group-hover:opacity-100 group-has-focus-visible:opacity-100",
            !collapsed && "rotate-90",
          )}
        />
      </button>
      {addAction && (
        <span className={rowActions}>
          <IconButton {...addAction} size="icon-xs">
            <Plus size={15} />
          </IconButton>
        </span>
      )}
    </div>
  );
}
