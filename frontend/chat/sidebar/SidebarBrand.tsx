import { APP_VERSION } from "../../shell/appVersion.ts";
import { Place } from "../../shell/features/Place.tsx";
import { useI18n } from "../../shell/i18n/language.ts";
import { openNewConversation } from "../openConversation.ts";

/** The program's name; a click leads to its start page. */
export function SidebarBrand() {
  const { t } = useI18n();
  return (
    <div className="relative px-2.5 py-1">
      <span className="group flex items-baseline gap-1.5">
        <span className="font-bold text-h1">TAVO</span>
        <span className="font-semibold text-muted text-note tracking-[0.12em]">AGENT</span>
        <span className="text-muted text-note tabular-nums group-has-data-brand-badge:hidden">
          v{APP_VERSION}
        </span>
        <Place name="brandBadges" />
      </span>
      <span className="block truncate text-muted text-note">{t.common.slogan}</span>
      <button
        type="button"
        title={t.sidebar.newTask}
        aria-label={`TavoAgent · ${t.sidebar.newTask}`}
        className="absolute inset-0 rounded-row focus-visible:outline-offset-[-2px]"
        onClick={openNewConversation}
      />
    </div>
  );
}
