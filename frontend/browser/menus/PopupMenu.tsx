/*
 * Draws the toolbar menu and the add-tab menu. Each entry is an `Action`, which sends its action
 * name to the host through `invoke`; the menus themselves carry out nothing. `Card` surrounds the
 * entries, takes the focus, handles the keys and holds the text under which a failed action is
 * logged.
 */
import { AppWindow, CodeXml, ExternalLink, FolderOpen, type LucideIcon, MessageSquare } from "lucide-react";
import { type ComponentProps, type KeyboardEvent, type ReactNode, useState } from "react";
import type { MenuAction } from "../../../shared/browserWindows.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { menuEntry, menuSeparator, menuSurface } from "../../shell/ui/menuLooks.ts";

// The host makes each menu's frame as large as the menu. It knows the heights of the rows, so a change here needs one
// there (`PanelMenus`).

export function ToolbarMenu({ zoomPercent }: { zoomPercent: number }) {
  const { menu, panel } = useTexts(browserTexts);
  // The property gives just the starting value; afterwards the number shown is the host's answer
  // to a zoom step.
  const [zoom, setZoom] = useState(zoomPercent);
  const step = (action: MenuAction, label: string, sign: string) => (
    <Action
      action={action}
      aria-label={label}
      className="min-h-0 size-6.5 justify-center p-0"
      onAnswer={setZoom}
    >
      {sign}
    </Action>
  );
  return (
    <Card label={panel.more} failure="Toolbar menu action failed">
      <Row
        action="open-default-browser"
        icon={ExternalLink}
        label={menu.openDefaultBrowser}
        className="min-h-7.5"
      />
      <Row action="devtools" icon={CodeXml} label={menu.devtools} className="min-h-7.5" />
      <hr className={classNames(menuSeparator, "border-0")} />
      <div className="flex h-8.5 items-center gap-1 px-0.5 text-[12.5px]">
        {step("zoom-out", menu.zoomOut, "−")}
        <span className="ml-auto text-secondary">{menu.zoom}</span>
        <span className="mr-auto w-10 text-right tabular-nums">{zoom}%</span>
        {step("zoom-in", menu.zoomIn, "＋")}
      </div>
    </Card>
  );
}

export function AddTabMenu({ hasFolder }: { hasFolder: boolean }) {
  const { menu, panel } = useTexts(browserTexts);
  return (
    <Card label={panel.addTab} failure="Add-tab menu action failed">
      <Row action="new-browser" icon={AppWindow} label={menu.newBrowser} />
      {hasFolder && <Row action="new-project" icon={FolderOpen} label={menu.newProject} />}
      <Row action="new-aux-chat" icon={MessageSquare} label={menu.newAuxChat} />
    </Card>
  );
}

function Card({ label, failure, children }: { label: string; failure: string; children: ReactNode }) {
  return (
    <div
      ref={takeFocus}
      role="menu"
      aria-label={label}
      tabIndex={-1}
      data-failure={failure}
      className={classNames(menuSurface, "h-full p-1.5 shadow-none")}
      onKeyDown={moveByKey}
    >
      <title>{label}</title>
      {children}
    </div>
  );
}

/**
 * Defined outside `Card` so that the ref stays the same function. A new one per render would be
 * called again each time and take the focus from the current button.
 */
function takeFocus(card: HTMLElement | null): void {
  card?.focus();
}

function moveByKey(event: KeyboardEvent): void {
  if (event.key === "Escape" || event.key === "Tab") {
    // Tab closes the menu like Escape, and its default is prevented so that the focus doesn't move
    // on.
    event.preventDefault();
    window.__TAVOAGENT_TOOLBAR_MENU__?.invoke("dismiss").catch(() => {});
  }
  if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
  const entries = [...event.currentTarget.querySelectorAll("button")];
  const place = entries.indexOf(event.target as HTMLButtonElement);
  // Both directions wrap. With 3 buttons, down from place 2 gives 3 % 3 = 0, and up from place 0
  // gives -1, which `at` reads as the last. If the card itself has the focus, `place` is -1: down
  // goes to the first button, up to the last.
  entries.at(event.key === "ArrowDown" ? (place + 1) % entries.length : Math.max(place, 0) - 1)?.focus();
}

interface ActionProps extends ComponentProps<"button"> {
  action: MenuAction;
  /**
   * Called just for answers that are numbers; other answers are ignored.
   */
  onAnswer?: (zoomPercent: number) => void;
}

function Row({ icon: Icon, label, ...properties }: ActionProps & { icon: LucideIcon; label: string }) {
  return (
    <Action {...properties}>
      <Icon size={14} className="text-secondary" />
      {label}
    </Action>
  );
}

/**
 * Ignores further clicks until the first has been handled. The button is not `disabled` meanwhile, because it would
 * lose the focus.
 */
function Action({ action, onAnswer, className, ...properties }: ActionProps) {
  const [isRunning, setRunning] = useState(false);
  const run = async (button: HTMLElement) => {
    if (isRunning) return;
    setRunning(true);
    // Found through the DOM, so that entries needn't be given the text of their card.
    const failure = button.closest<HTMLElement>("[data-failure]")?.dataset.failure;
    try {
      const answer = await window.__TAVOAGENT_TOOLBAR_MENU__?.invoke(action);
      if (typeof answer === "number") onAnswer?.(answer);
    } catch (error) {
      console.error(failure, error);
    } finally {
      setRunning(false);
    }
  };
  // The remaining properties come last, so an `onClick` or `aria-disabled` among them would
  // replace the one set here.
  return (
    <button
      type="button"
      role="menuitem"
      aria-disabled={isRunning}
      className={classNames(menuEntry, "py-0 text-[12.5px]", className)}
      onClick={({ currentTarget }) => void run(currentTarget)}
      {...properties}
    />
  );
}
