import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Toggle } from "../../shell/ui/Toggle.tsx";

interface FoldingCardProps {
  name: string;
  mark: ReactNode;
  badge?: ReactNode;
  /** The line below the name. */
  details: ReactNode;
  /** Labels for screen readers. Both contain the placeholder `{name}`. */
  labels: { edit: string; enable: string };
  enabled: boolean;
  onSwitch: () => void;
  isOpen: boolean;
  onPress: () => void;
  editorId: string;
  /** Shown below the header, also while the card is closed. The parent adds the editor only while `isOpen`. */
  children: ReactNode;
}

/** A card for one connection in a list, such as a model provider. It has a switch, and opens to show an editor. */
export function FoldingCard({
  name,
  mark,
  badge,
  details,
  labels,
  enabled,
  onSwitch,
  isOpen,
  onPress,
  editorId,
  children,
}: FoldingCardProps) {
  const { format } = useI18n();
  return (
    <li className="rounded-card border border-border bg-card">
      <div className="flex items-center gap-3 pr-4">
        <div className="relative flex min-w-0 flex-1 items-center gap-3 py-3 pl-4">
          <button
            type="button"
            aria-expanded={isOpen}
            aria-controls={editorId}
            aria-label={format(labels.edit, { name })}
            className="absolute inset-0 z-1 rounded-card"
            onClick={onPress}
          />
          {mark}
          <span className="min-w-0 flex-1">
            <span className={classNames("flex items-center gap-2", !enabled && "text-muted")}>
              <span className="truncate font-medium text-body leading-6">{name}</span>
              {badge}
            </span>
            <span className="flex items-center gap-x-1.5 text-muted text-note">{details}</span>
          </span>
          <ChevronDown
            size={16}
            className={classNames(
              "shrink-0 text-muted transition-transform duration-180",
              isOpen && "rotate-180",
            )}
          />
        </div>
        <Toggle
          size="md"
          checked={enabled}
          aria-label={format(labels.enable, { name })}
          onChange={onSwitch}
        />
      </div>
      {children}
    </li>
  );
}
