import { Copy } from "lucide-react";
import { type MouseEvent, type ReactNode, useState } from "react";
import { useI18n } from "../../shell/i18n/language.ts";
import { ContextMenu } from "../../shell/ui/ContextMenu.tsx";

interface SelectionMenuProps {
  children: ReactNode;
  className?: string;
}

/** Gives selected text a menu. Everywhere else a right click does what it always does. */
export function SelectionMenu({ children, className }: SelectionMenuProps) {
  const { t } = useI18n();
  const [menu, setMenu] = useState<{ x: number; y: number; text: string }>();

  const open = (event: MouseEvent) => {
    const text = getSelection()?.toString() ?? "";
    const isControl = (event.target as Element).closest("input, textarea, button, a");
    if (!text.trim() || isControl) return;
    event.preventDefault();
    setMenu({ x: event.clientX, y: event.clientY, text });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu repeats what the keyboard does with a selection
    <div className={className} onContextMenu={open}>
      {children}
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          items={[
            { label: t.chat.copy, icon: Copy, onClick: () => void navigator.clipboard.writeText(menu.text) },
          ]}
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  );
}
