/*
 * Fills the remaining space with the slogan, centred in both directions.
 */
import { useI18n } from "../i18n/language.ts";

export function WelcomePane() {
  const { t } = useI18n();
  return (
    <div className="grid flex-1 place-items-center">
      <h2 className="font-semibold text-welcome">{t.common.slogan}</h2>
    </div>
  );
}
