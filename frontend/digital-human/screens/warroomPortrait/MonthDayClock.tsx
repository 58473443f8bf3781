import { useEffect, useState } from "react";
import { format, useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";

export function MonthDayClock() {
  const { portrait: texts } = useTexts(warroomTexts);
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    const timer = setInterval(() => setNow(new Date()), 1000);
    return () => clearInterval(timer);
  }, []);
  const line = format(texts.clockMonthDay, {
    month: now.getMonth() + 1,
    day: now.getDate(),
    weekday: texts.clockWeekdays[now.getDay()] ?? "",
  });
  return <p className="absolute top-6 right-8 font-semibold text-[26px] text-white">{line}</p>;
}
