/*
 * Draws a centred column with the program's icon, name, slogan and version number. The image has
 * an empty `alt` because the heading below it already names the program. The `Place` called
 * `aboutPanels` ends the column.
 */
import { APP_VERSION } from "../../shell/appVersion.ts";
import { Place } from "../../shell/features/Place.tsx";
import { useI18n } from "../../shell/i18n/language.ts";

export default function AboutSection() {
  const { t } = useI18n();
  return (
    <div className="mx-auto flex max-w-110 flex-col items-center pt-8 text-center">
      <img src="/icon.svg" alt="" className="size-18" />
      <h2 className="mt-5 font-semibold text-welcome">TavoAgent</h2>
      <p className="mt-1 text-body text-muted">{t.common.slogan}</p>
      <p className="mt-8 flex w-full justify-between rounded-card border border-border bg-card px-4 py-3 text-list">
        <span className="text-muted">{t.settings.currentVersion}</span>
        <span className="select-text tabular-nums">v{APP_VERSION}</span>
      </p>
      <Place name="aboutPanels" />
    </div>
  );
}
