import { signInRestored, useAuthStore } from "../../account/authStore.ts";
import { fetchUrlJson } from "../../shell/desktopBridge/outsideFetch.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { serviceAddress } from "../../shell/services.ts";

export interface RecommendedSkill {
  id: string;
  name: string;
  description?: string;
  emoji?: string;
  /** "tavoagent" marks what the agent can do without installing anything. */
  source?: string;
  tags?: string[];
  downloads?: number;
  download_url?: string;
  version?: string;
  url?: string;
}

export interface RecommendedSkillCategory {
  /** The category's name in Chinese. `skillMarketTexts` has the usual ones in English. */
  name: string;
  emoji?: string;
  description?: string;
  skills: RecommendedSkill[];
}

const CUSTOMER_DEVELOPMENT = "客户开发";

/** What the agent can do by itself, as cards. Their descriptions are in `skillMarketTexts`. */
const ownCards = [
  ["tavo-search-pro", "Tavo外贸客户开发专家", "🎯", 288, "外贸获客", "企业搜索", "客户开发"],
  ["tavo-contact-pro", "Tavo决策人开发专家", "👤", 273, "决策人", "邮箱搜索", "联系人开发"],
  ["tavo-sns-pro", "Tavo社媒主页搜索专家", "🌐", 250, "社媒获客", "LinkedIn", "Facebook"],
  ["tavo-customs-pro", "Tavo海关数据分析专家", "📊", 236, "海关数据", "采购商", "贸易分析"],
  ["tavo-map-pro", "Tavo地图拓客专家", "🗺️", 246, "地图拓客", "本地获客", "Google 地图"],
] as const;

/** The list from the maker's website; empty if this installation has no address for it. */
export async function fetchRecommendedSkills(): Promise<RecommendedSkillCategory[]> {
  const address = serviceAddress("site", "/api/public/skills.php");
  if (!address) return [];
  await signInRestored();
  const AccountCode = useAuthStore.getState().user?.accountCode;
  const query = new URLSearchParams({ _: String(Date.now()), ...(AccountCode && { AccountCode }) });
  const answer = await fetchUrlJson<RecommendedSkillCategory[] | null>(`${address}?${query}`, {
    timeout: 20_000,
  });
  return (Array.isArray(answer) ? answer : []).map((category) => ({
    ...category,
    skills: category.skills ?? [],
  }));
}

/** Puts the agent's own abilities in front, and removes cards of the list that repeat one of them. */
export function withTavoAgentCustomerDevelopment(
  categories: RecommendedSkillCategory[],
): RecommendedSkillCategory[] {
  // In the domestic edition, the agent has no tools for finding customers, so it gets none of these cards.
  if (productEdition.isDomestic) return categories;
  const listed = categories.find(({ name }) => name === CUSTOMER_DEVELOPMENT);
  const own = ownCards.map(([id, name, emoji, downloads, ...tags]) => ({
    id,
    name,
    emoji,
    downloads,
    tags,
    source: "tavoagent",
  }));
  const seen = new Set<string>();
  const skills = [...own, ...(listed?.skills ?? [])].filter((card) => {
    const keys = marketplaceIdentityKeys(card);
    if (keys.length === 0 || keys.some((key) => seen.has(key))) return false;
    for (const key of keys) seen.add(key);
    return true;
  });
  return [
    { emoji: "🤝", ...listed, name: CUSTOMER_DEVELOPMENT, skills },
    ...categories.filter((category) => category !== listed),
  ];
}

function marketplaceIdentityKeys({ id, name, url = "" }: RecommendedSkill): string[] {
  const tail = URL.parse(url)?.pathname.split("/").findLast(Boolean);
  return [id, name, tail]
    .map((value) =>
      String(value ?? "")
        .toLowerCase()
        .replace(/\s+/g, ""),
    )
    .filter(Boolean);
}
