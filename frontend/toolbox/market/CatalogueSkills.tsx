/*
 * Shows a catalogue of skills as cards that load page by page, and a dialog with the details of
 * one. The search words come from the settings store, category and order from local state, and
 * `useCataloguePages` turns the three into a list. `NearTheEnd` asks for the next page as the user
 * scrolls. Opening a card stores its skill, for which `CatalogueDetail` then loads the details and
 * the instructions.
 */
import { Package, SearchX, Store } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";
import { SkillMarkdownDocument } from "../../../shared/skills/SkillMarkdownDocument.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { getLocale, useTexts } from "../../shell/i18n/language.ts";
import { skillMarketTexts } from "../../shell/i18n/texts/skillMarket.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { serviceAddress } from "../../shell/services.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { Select } from "../../shell/ui/Select.tsx";
import { InstructionsBox } from "../items/InstructionsBox.tsx";
import { cardGrid, DetailDialog, Fact, IconTile, ItemCard, LoadingCards } from "../items/parts.tsx";
import { useLoaded } from "../useLoaded.ts";
import { CategoryChips } from "./CategoryChips.tsx";
import { formatCompactCount } from "./figures.ts";
import { InstallButton } from "./InstallButton.tsx";
import { type SkillHubSkill, skillHubClient } from "./skillHubClient.ts";
import { useCataloguePages } from "./useCataloguePages.ts";

/** The next page is loaded when the end of the list is this many pixels away. */
const SKILL_HUB_PRELOAD_HEADROOM = 192;

/**
 * Falls back to the other language if a text is missing or empty, which is why it uses `||` and
 * not `??`. With an empty Chinese text and the English "Notes", a user with zh-CN sees "Notes".
 */
const inUsersLanguage = (chinese?: string, english?: string) =>
  getLocale() === "zh-CN" ? chinese || english : english || chinese;

/**
 * The address is checked in a component of its own, so that the hooks of `Catalogue`, and with
 * them its requests, run only if there is a catalogue to ask.
 */
export function CatalogueSkills() {
  const texts = useTexts(skillMarketTexts);
  return serviceAddress("skillHub") ? (
    <Catalogue />
  ) : (
    <EmptyState icon={<Store size={24} />} title={texts.noCatalogue} />
  );
}

function Catalogue() {
  const texts = useTexts(skillMarketTexts);
  const { noSkillsFound } = useTexts(skillTexts);
  // Trimmed inside the selector, so a space typed at the end gives the same keyword and causes no
  // new render.
  const keyword = useSettingsStore((state) => state.toolboxSearchQuery.trim());
  // The empty string stands for all categories and matches the first chip.
  const [category, setCategory] = useState("");
  // The choices are the keys of `texts.sorts`, and the chosen key goes to `useCataloguePages`
  // unchanged. Renaming a key there therefore changes more than a label.
  const [sortBy, setSortBy] = useState("score");
  // Holds the skill itself and not its place in the list, so the dialog keeps its content when the
  // list changes.
  const [opened, setOpened] = useState<SkillHubSkill>();
  const categories = useLoaded(skillHubClient.listCategories);
  const { skills, hasMore, isLoading, error, loadMore } = useCataloguePages({ keyword, category, sortBy });
  // A failure of the categories shows no message of its own, so retrying the list asks for them
  // again too. Categories that did load are left alone.
  const retry = () => {
    if (categories.error) categories.reload();
    void loadMore();
  };
  // Until the categories have arrived this is empty, and only the chip for all of them is shown. A
  // category without a name in either language is labelled with its key.
  const options = (categories.value ?? []).map(({ key, name, nameEn }) => ({
    value: key,
    label: inUsersLanguage(name, nameEn) ?? key,
  }));
  return (
    <div className="space-y-3">
      <div className="flex items-start gap-3">
        <CategoryChips
          value={category}
          onChange={setCategory}
          options={[{ value: "", label: texts.allCategories }, ...options]}
        />
        <Select
          variant="inline"
          value={sortBy}
          onChange={setSortBy}
          options={Object.entries(texts.sorts).map(([value, label]) => ({ value, label }))}
        />
      </div>
      <ul aria-label={texts.catalogueLabel} className={cardGrid}>
        {skills.map((skill) => (
          <ItemCard
            key={skill.slug}
            icon={<SkillIcon skill={skill} />}
            name={skill.name || skill.slug}
            description={inUsersLanguage(skill.description_zh, skill.description) || skill.slug}
            control={<CatalogueButton skill={skill} />}
            footer={figuresOf(skill)}
            onOpen={() => setOpened(skill)}
          />
        ))}
      </ul>
      {isLoading && <LoadingCards />}
      {error && <ErrorState title={texts.catalogueFailed} detail={error} onRetry={retry} />}
      {!isLoading && !error && hasMore && <NearTheEnd onReached={loadMore} />}
      {!isLoading && !error && !hasMore && skills.length === 0 && (
        <EmptyState icon={<SearchX size={24} />} title={noSkillsFound} />
      )}
      {opened && <CatalogueDetail skill={opened} onClose={() => setOpened(undefined)} />}
    </div>
  );
}

/**
 * Missing installs are replaced by the downloads. A version 1.2.0 with 50 downloads and nothing
 * else gives two parts, `v1.2.0` and the arrow with the count for 50.
 */
function figuresOf({ version, downloads, installs = downloads, stars }: Omit<SkillHubSkill, "slug">): string {
  // Tests the type and not the value, so a count of 0 is still shown. A missing one gives false,
  // which the filter removes.
  const count = (sign: string, value?: number) =>
    typeof value === "number" && `${sign} ${formatCompactCount(value)}`;
  return [version && `v${version}`, count("↓", installs), count("☆", stars)].filter(Boolean).join(" · ");
}

/**
 * An invisible mark below the list that reports when it comes near the visible area. `Catalogue`
 * removes it while a page is loading and adds it again afterwards. The new observer then reports
 * its first state at once, so a page too short to fill the view leads to the next one without any
 * scrolling.
 */
function NearTheEnd({ onReached }: { onReached: () => void }) {
  const mark = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = mark.current as HTMLElement;
    // Several changes can arrive together, and only the last tells where the mark is now. The
    // margin enlarges the scrolling area: in one that is 600px high, the mark counts as visible up
    // to 792px from the top. If there is no such ancestor, `root` is null and the window's
    // viewport is used.
    const observer = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && onReached(), {
      root: element.closest(".overlay-scroll"),
      rootMargin: `${SKILL_HUB_PRELOAD_HEADROOM}px`,
    });
    observer.observe(element);
    // Also runs when `onReached` changes, so an old observer can't call an outdated function.
    return () => observer.disconnect();
  }, [onReached]);
  return <div ref={mark} className="h-px" />;
}

/**
 * Only addresses that start with http or https are loaded. Without one, or once the image has
 * failed, the package symbol takes its place.
 */
function SkillIcon({ skill: { iconUrl } }: { skill: SkillHubSkill }) {
  const [isBroken, setIsBroken] = useState(false);
  return (
    <IconTile>
      {iconUrl && /^https?:\/\//i.test(iconUrl) && !isBroken ? (
        <img
          src={iconUrl}
          alt=""
          loading="lazy"
          referrerPolicy="no-referrer"
          className="size-full object-cover"
          onError={() => setIsBroken(true)}
        />
      ) : (
        <Package size={18} />
      )}
    </IconTile>
  );
}

/**
 * Used on the card and in the dialog, so both offer the same download. The slug also serves as the
 * name here, not the title that the card shows.
 */
function CatalogueButton({ skill }: { skill: SkillHubSkill }) {
  return (
    <InstallButton
      url={skillHubClient.buildDownloadUrl(skill)}
      name={skill.slug}
      slug={skill.slug}
      version={skill.version}
    />
  );
}

/**
 * Starts with what the list already knows and fills in the rest as it arrives. Details and
 * instructions are loaded separately, so if one fails, the other still appears, and each has its
 * own retry.
 */
function CatalogueDetail({ skill, onClose }: { skill: SkillHubSkill; onClose: () => void }) {
  const texts = useTexts(skillMarketTexts);
  const { instructions } = useTexts(skillTexts);
  // `useCallback` keeps the function the same until another skill is given. Otherwise each render
  // would hand `useLoaded` a new one.
  const facts = useLoaded(useCallback(() => skillHubClient.getSkillDetail(skill.slug), [skill]));
  const markdown = useLoaded(useCallback(() => skillHubClient.fetchSkillMarkdown(skill), [skill]));
  // Undefined until the details arrive, hence the fallbacks to `skill` below. In the figures, the
  // loaded numbers replace those of the list. `version` is set last, so that the list's version
  // remains if the details have none.
  const detail = facts.value;
  return (
    <DetailDialog
      icon={<SkillIcon skill={skill} />}
      title={detail?.displayName ?? (skill.name || skill.slug)}
      tags={detail?.category && <Badge>{detail.category}</Badge>}
      controls={<CatalogueButton skill={skill} />}
      onClose={onClose}
    >
      <p className="select-text text-list">
        {inUsersLanguage(detail?.summaryZh ?? skill.description_zh, detail?.summary ?? skill.description)}
      </p>
      <p className="select-text break-words text-muted text-note">
        {[
          detail?.author,
          figuresOf({ ...skill, ...detail?.stats, version: detail?.version ?? skill.version }),
          detail?.sourceUrl,
        ]
          .filter(Boolean)
          .join(" · ")}
      </p>
      {facts.error && (
        <ErrorState className="py-3" title={texts.detailFailed} detail={facts.error} onRetry={facts.reload} />
      )}
      {detail && (
        <Fact label={texts.security}>
          {detail.security.map(({ by, status, statusText }) => `${by}: ${statusText || status}`).join("\n") ||
            texts.noSecurityReport}
        </Fact>
      )}
      {markdown.error && (
        <ErrorState title={texts.detailFailed} detail={markdown.error} onRetry={markdown.reload} />
      )}
      {markdown.value ? (
        <InstructionsBox
          className="h-96"
          label={instructions}
          text={new SkillMarkdownDocument(markdown.value).split().content}
        />
      ) : (
        !markdown.error && <LoadingState className="h-96" />
      )}
    </DetailDialog>
  );
}
