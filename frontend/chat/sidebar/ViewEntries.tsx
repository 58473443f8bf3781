import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Tooltip } from "../../shell/ui/Tooltip.tsx";
import { goBack } from "../../shell/ui/wayBack.ts";
import { offeredViews, useShownView } from "../mainViews.ts";

/** With so few conversations the user is new, and the icons alone would tell him nothing. */
const FEW_CONVERSATIONS = 8;

/** The ways to the features' screens. In a short window they are a row of icons, once the conversations need the room. */
export function ViewEntries() {
  const { t } = useI18n();
  const shown = useShownView();
  const views = offeredViews();
  const folds = useChatStore(({ conversationIndex }) => conversationIndex.size > FEW_CONVERSATIONS);
  if (views.length === 0) return null;
  return (
    <ul className={classNames("mb-2 shrink-0 space-y-px", folds && "short:flex short:space-y-0")}>
      {views.map((view) => {
        const { mode, label, icon: Icon } = view;
        const isShown = view === shown;
        return (
          <li key={mode} className={classNames("min-w-0", folds && "short:flex-1")}>
            <Tooltip label={label(t)} className={classNames("hidden", folds && "short:block")}>
              <button
                type="button"
                aria-current={isShown ? "page" : undefined}
                className={classNames(
                  "flex h-8 w-full items-center gap-2 rounded-row border px-2.5 text-list transition-colors duration-120",
                  folds && "short:justify-center short:px-0",
                  isShown
                    ? "border-border bg-card font-medium text-primary"
                    : "border-transparent text-secondary hover:bg-hover",
                )}
                onClick={() => (isShown ? goBack() : useSettingsStore.getState().setViewMode(mode))}
              >
                <Icon size={15} className={classNames("shrink-0", isShown ? "text-accent" : "text-muted")} />
                <span className={classNames("truncate", folds && "short:sr-only")}>{label(t)}</span>
              </button>
            </Tooltip>
          </li>
        );
      })}
    </ul>
  );
}
