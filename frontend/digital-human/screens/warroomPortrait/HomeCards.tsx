/*
 * Draws six fixed cards in a grid of two columns and three rows, with an icon, a title and a
 * description each. The cards hold only text keys, so their wording follows the chosen language.
 */
import { Calculator, Database, Languages, Mail, TrendingUp, Users } from "lucide-react";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";

/**
 * Each key needs a second text with "Desc" appended, for example homeCardEmail and
 * homeCardEmailDesc. The const assertion keeps the keys literal, so the compiler can check both
 * lookups. The order here is the order on the screen, row by row.
 */
const homeCards = [
  { icon: Users, key: "homeCardCustomers" },
  { icon: Database, key: "homeCardCustoms" },
  { icon: Mail, key: "homeCardEmail" },
  { icon: Calculator, key: "homeCardQuote" },
  { icon: TrendingUp, key: "homeCardMarket" },
  { icon: Languages, key: "homeCardLanguage" },
] as const;

/** Examples of what the user can ask for, shown until the first request. */
export function HomeCards() {
  const { portrait: texts } = useTexts(warroomTexts);
  return (
    <ul className="grid flex-1 grid-cols-2 grid-rows-3 gap-6">
      {homeCards.map(({ icon: Icon, key }) => (
        <li
          key={key}
          className="flex flex-col justify-center gap-3 rounded-[28px] border border-border bg-card px-8"
        >
          <Icon size={52} className="text-accent" />
          <p className="font-semibold text-[36px] leading-tight">{texts[key]}</p>
          <p className="text-[26px] text-secondary leading-snug">{texts[`${key}Desc`]}</p>
        </li>
      ))}
    </ul>
  );
}
