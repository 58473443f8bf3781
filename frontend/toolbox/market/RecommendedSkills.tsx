/*
 * Shows the recommended skills as cards, under chips that choose the category. The loaded list
 * passes through `withTavoAgentCustomerDevelopment` and gets translated labels; then it is
 * narrowed to one category or, during a search, to the matching cards of every category. A card
 * offers an `InstallButton` if it is one of the agent's own abilities or has a download address.
 * Placeholders, error and empty result depend on `value` and `error`, not on the cards, so own
 * cards can stand beside the first two.
 */
import { SearchX } from "lucide-react";
import { useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { skillMarketTexts } from "../../shell/i18n/texts/skillMarket.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { serviceAddress } from "../../shell/services.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { cardGrid, IconTile, ItemCard, LoadingCards } from "../items/parts.tsx";
import { useLoaded } from "../useLoaded.ts";
import { useToolboxSearch } from "../useToolboxSearch.ts";
import { CategoryChips } from "./CategoryChips.tsx";
import { formatCompactCount } from "./figures.ts";
import { InstallButton } from "./InstallButton.tsx";
import {
  fetchRecommendedSkills,
  type RecommendedSkill,
  withTavoAgentCustomerDevelopment,
} from "./recommendedList.ts";

/**
 * Looks only at the table's own members: a category called "constructor" gives undefined here, not
 * the function that every object inherits, and the caller falls back to the untranslated text.
 */
function translated(table: Record<string, string>, key: string): string | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

/** The skills that the maker's website recommends, by category. A search looks through all categories. */
export function RecommendedSkills() {
  const texts = useTexts(skillMarketTexts);
  const { noSkillsFound } = useTexts(skillTexts);
  const query = useToolboxSearch();
  const { value, error, reload } = useLoaded(fetchRecommendedSkills);
  // Holds the category's `name`, not its translated label, so the choice survives a change of
  // language.
  const [chosen, setChosen] = useState<string>();
  // The list is still undefined during loading and after a failure. With `[]` in its place, the
  // own cards can appear without it.
  const categories = withTavoAgentCustomerDevelopment(value ?? []).map((category) => ({
    ...category,
    label: translated(texts.categories, category.name) ?? category.name,
  }));
  // Falls back to the first category before a choice and when the chosen one is gone from a
  // reloaded list. Undefined only if there are no categories.
  const shown = categories.find(({ name }) => name === chosen) ?? categories[0];
  // Each card takes its category's label along, because search results mix categories. Fields are
  // joined before the comparison, with missing ones as blanks: "Map" with tags "a" and "b" becomes
  // "map  a,b". An empty query lets every card through.
  const cards = (query ? categories : shown ? [shown] : [])
    .flatMap(({ label, skills }) =>
      skills.map((skill) => ({
        ...skill,
        label,
        description: translated(texts.templates, skill.id) ?? skill.description,
      })),
    )
    .filter(({ name, description, tags }) =>
      [name, description, tags].join(" ").toLowerCase().includes(query),
    );
  const about = shown?.description ?? (shown?.skills[0]?.source === "tavoagent" && texts.ownDescription);

  return (
    <div className="space-y-3">
      {!query && (
        <>
          <CategoryChips
            value={shown?.name}
            onChange={setChosen}
            options={categories.map(({ name, emoji = "", label }) => ({
              value: name,
              label: `${emoji} ${label}`,
            }))}
          />
          {about && <p className="text-list text-muted">{about}</p>}
        </>
      )}
      <ul className={cardGrid}>
        {cards.map((card) => (
          <RecommendedCard key={`${card.label} ${card.id}`} card={card} categoryName={query && card.label} />
        ))}
      </ul>
      {!value && !error && <LoadingCards />}
      {error && <ErrorState title={texts.recommendedFailed} detail={error} onRetry={reload} />}
      {!serviceAddress("site") && <EmptyState title={texts.noRecommendedList} />}
      {value && cards.length === 0 && <EmptyState icon={<SearchX size={24} />} title={noSkillsFound} />}
    </div>
  );
}

function RecommendedCard({ card, categoryName }: { card: RecommendedSkill; categoryName: string }) {
  const texts = useTexts(skillMarketTexts);
  const { name, emoji, description = "", downloads, download_url: url, version } = card;
  // An own card gets no address, which `InstallButton` shows as installed and disabled.
  const isOwn = card.source === "tavoagent";
  return (
    <ItemCard
      icon={<IconTile>{emoji || "📦"}</IconTile>}
      name={name}
      description={description}
      control={
        isOwn || url ? (
          <InstallButton url={isOwn ? undefined : url} name={name} version={version} />
        ) : (
          <Badge>N/A</Badge>
        )
      }
      footer={
        <>
          {categoryName && <Badge>{categoryName}</Badge>}
          {downloads !== undefined &&
            `${formatCompactCount(downloads)} ${isOwn ? texts.downloads : texts.installs}`}
        </>
      }
    />
  );
}
