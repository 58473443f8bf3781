/*
 * Shows the settings as a dialog, with a column of tabs at the left and the page of the chosen tab
 * beside it. The settings store holds both whether the dialog is open and which tab is chosen, so
 * other code can open a certain page by changing the store. The tabs are contributions to
 * `settingsTabs`, which bring their own label, icon and loader. Closing and changing tabs both
 * pass through `leaveForms`, which gets the actual step as a callback.
 */
import { X } from "lucide-react";
import { Dialog } from "radix-ui";
import { classNames } from "../../shell/classNames.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { contributionsTo } from "../../shell/features/places.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useFocusReturn } from "../../shell/ui/useFocusReturn.ts";
import { useSettingsStore } from "../settingsStore.ts";
import { leaveForms } from "./unsavedEdits.ts";

/** The settings cover the whole window. The view below stays mounted, and is unchanged when they close. */
export function SystemSettingsView() {
  const { t } = useI18n();
  const isOpen = useSettingsStore((state) => state.systemSettingsOpen);
  const activeTab = useSettingsStore((state) => state.activeSystemTab);
  const { setActiveSystemTab, closeSystemSettings } = useSettingsStore.getState();
  const focusReturn = useFocusReturn();
  // The dialog's `open` is controlled, so Radix only reports the wish to close. The dialog goes
  // away when `closeSystemSettings` has changed the store, and stays open if `leaveForms` doesn't
  // run its callback.
  const close = () => void leaveForms(closeSystemSettings);
  // Lower ranks come first: a tab of rank 10 stands above one of rank 20.
  const tabs = contributionsTo("settingsTabs").sort((a, b) => a.rank - b.rank);
  // A stored id that no tab has falls back to the `general` page. If that one isn't contributed
  // either, `shown` is undefined and the area beside the tabs stays empty.
  const shown = tabs.find(({ id }) => id === activeTab) ?? tabs.find(({ id }) => id === "general");
  return (
    <Dialog.Root modal={false} open={isOpen} onOpenChange={(open) => !open && close()}>
      <Dialog.Portal>
        <Dialog.Content
          aria-describedby={undefined}
          className="dialog-scrim fixed inset-0 z-(--tavo-layer-dialog) flex bg-canvas outline-none"
          {...focusReturn}
          // Focuses the dialog itself. By default its first button would get the focus, and show its tooltip.
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            // With the default cancelled, Radix moves no focus at all. Without this call it would
            // stay on whatever had it before the settings opened, outside the dialog.
            (event.currentTarget as HTMLElement).focus();
          }}
          // Toasts and confirmation dialogs are outside this dialog. A press on them must not close the settings.
          onInteractOutside={(event) => event.preventDefault()}
        >
          <nav aria-label={t.settings.title} className="flex w-56 shrink-0 flex-col px-2 pt-12.25">
            {/* This header is on one line with the title of the tab beside it. */}
            <header className="mb-4 flex items-center justify-between pl-2.5">
              <Dialog.Title className="font-semibold text-h1">{t.settings.title}</Dialog.Title>
              <IconButton label={t.common.close} onClick={close}>
                <X size={18} />
              </IconButton>
            </header>
            {tabs.map(({ id, label, icon: Icon }) => {
              // A press on the active tab does nothing, so `leaveForms` isn't called when there is
              // no page to leave.
              const isActive = id === activeTab;
              return (
                <button
                  key={id}
                  type="button"
                  aria-current={isActive ? "page" : undefined}
                  className={classNames(
                    "mb-0.5 flex h-9 items-center gap-2.5 rounded-row border px-2.5 text-list transition-colors duration-120",
                    isActive
                      ? "border-border bg-card font-medium text-primary"
                      : "border-transparent text-secondary hover:bg-hover",
                  )}
                  onClick={() => !isActive && void leaveForms(() => setActiveSystemTab(id))}
                >
                  <Icon size={16} className={isActive ? "text-accent" : "text-muted"} />
                  {label(t)}
                </button>
              );
            })}
          </nav>
          <div className="overlay-scroll [scrollbar-gutter:stable] my-2 mr-2 min-w-0 flex-1 rounded-sheet border border-border bg-surface">
            <div className="mx-auto max-w-190 px-8 py-10">
              {shown && <FeatureView key={shown.id} load={shown.load} />}
            </div>
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
