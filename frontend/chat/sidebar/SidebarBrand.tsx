import { useRef } from "react";
import { APP_VERSION } from "../../shell/appVersion.ts";
import { Place } from "../../shell/features/Place.tsx";
import { contributionsTo } from "../../shell/features/places.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { openNewConversation } from "../openConversation.ts";

const QUICK_CLICKS = 5;
const QUICK_CLICKS_MS = 2000;

/**
 * The program's name; a click leads to the welcome page. Five quick clicks open what a feature offers with
 * `onBrandClicks`.
 */
export function SidebarBrand() {
  const { t } = useI18n();
  const clicks = useRef<number[]>([]);
  const onClick = () => {
    openNewConversation();
    const now = performance.now();
    clicks.current = [...clicks.current.filter((time) => now - time < QUICK_CLICKS_MS), now];
    if (clicks.current.length < QUICK_CLICKS) return;
    clicks.current = [];
    for (const onBrandClicks of contributionsTo("onBrandClicks")) onBrandClicks();
  };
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
        onClick={onClick}
      />
    </div>
  );
}
