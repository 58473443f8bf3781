import { ChevronRight } from "lucide-react";
import { classNames } from "../../shell/classNames.ts";

export interface SidebarSectionHeaderProps {
  label: string;
  collapsed: boolean;
  onToggle: () => void;
}

export function SidebarSectionHeader({ label, collapsed, onToggle }: SidebarSectionHeaderProps) {
  return (
    <button
      type="button"
      aria-expanded={!collapsed}
      className="group flex h-8 w-full items-center gap-1 rounded-row px-2.5 text-left text-muted text-note hover:text-secondary focus-visible:outline-offset-[-2px]"
      onClick={onToggle}
    >
      <span className="truncate tabular-nums">{label}</span>
      <ChevronRight
        size={13}
        className={classNames(
          "opacity-0 transition duration-120 group-hover:opacity-100 group-focus-visible:opacity-100",
          !collapsed && "rotate-90",
        )}
      />
    </button>
  );
}
