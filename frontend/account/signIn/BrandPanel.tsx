/*
 * Shows a title, a description and three features beside the sign-in form, for the edition in use.
 * The text keys are put together from the edition and feature names, so the names here and the
 * keys in `loginTexts` must agree.
 */
import { BookOpen, Globe, Languages, Puzzle, Ship, Workflow } from "lucide-react";
import { useTexts } from "../../shell/i18n/language.ts";
import { loginTexts } from "../../shell/i18n/texts/login.ts";
import { productEdition } from "../../shell/productEdition.ts";

/**
 * Pairs of feature name and icon: `kbSync` leads to the texts `kbSyncTitle` and `kbSyncDesc`.
 * Without `as const` the names would be plain strings, which the compiler cannot look up in the
 * texts, and the pairs would lose their fixed order of types.
 */
const editions = {
  Domestic: [
    ["kbSync", BookOpen],
    ["skillExt", Puzzle],
    ["workflowAuto", Workflow],
  ],
  Intl: [
    ["leadDiscovery", Globe],
    ["multilingual", Languages],
    ["tradeAutomation", Ship],
  ],
} as const;

/** The left half of the sign-in dialog, which says what the product is for. */
export function BrandPanel() {
  const { brand } = useTexts(loginTexts);
  // Serves as a key of `editions` and as a part of text keys: "Intl" gives `titleIntl`,
  // `titleIntlAccent` and `descIntl`.
  const edition = productEdition.isDomestic ? "Domestic" : "Intl";
  return (
    <div className="flex w-84 shrink-0 flex-col justify-center overflow-hidden bg-accent-soft px-8 py-8 max-[720px]:hidden">
      <img src="/icon.svg" alt="" className="size-10" />
      <p className="mt-5 font-semibold text-h1">
        {brand[`title${edition}`]}
        <span className="block text-accent">{brand[`title${edition}Accent`]}</span>
      </p>
      <p className="mt-2 text-list text-secondary">{brand[`desc${edition}`]}</p>
      <ul className="mt-7 space-y-4">
        {editions[edition].map(([feature, Icon]) => (
          <li key={feature} className="flex items-start gap-3">
            <span className="mt-0.5 grid size-8 shrink-0 place-items-center rounded-row bg-card text-accent">
              <Icon size={16} />
            </span>
            <p className="font-medium text-list">
              {brand[`${feature}Title`]}
              <span className="block font-normal text-note text-secondary">{brand[`${feature}Desc`]}</span>
            </p>
          </li>
        ))}
      </ul>
    </div>
  );
}
