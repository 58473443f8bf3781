import { Folders } from "lucide-react";
import { IconButton } from "../../shell/ui/IconButton.tsx";

interface TreeVisibilityToggleProps {
  /** The tree is hidden. */
  collapsed: boolean;
  showLabel: string;
  hideLabel: string;
  onToggle: () => void;
}

export function TreeVisibilityToggle({
  collapsed,
  showLabel,
  hideLabel,
  onToggle,
}: TreeVisibilityToggleProps) {
  return (
    <IconButton
      label={collapsed ? showLabel : hideLabel}
      aria-pressed={!collapsed}
      className={collapsed ? "size-8 text-muted" : "size-8 bg-hover"}
      onClick={onToggle}
    >
      <Folders size={16} />
    </IconButton>
  );
}
