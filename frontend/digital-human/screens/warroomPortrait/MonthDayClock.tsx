/*
 * Shows the current month, day and weekday in the corner of the screen, in the word order of the
 * language's template.
 */
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import { useNow } from "../../../shell/useNow.ts";

export function MonthDayClock() {
  const { portrait: texts } = useTexts(warroomTexts);
  const now = new Date(useNow(1000));
  // getMonth counts from 0, hence the 1 added. getDay gives 0 for Sunday, so clockWeekdays must
  // begin with Sunday.
  const line = format(texts.clockMonthDay, {
    month: now.getMonth() + 1,
    day: now.getDate(),
    weekday: texts.clockWeekdays[now.getDay()] ?? "",
  });
  return (
    <p className="absolute top-[3px] right-[3px] font-semibold text-[26px] text-white text-shadow-sm">
      {line}
    </p>
  );
}
