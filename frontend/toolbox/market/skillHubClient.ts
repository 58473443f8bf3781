/*
 * Reads the external skill catalogue: categories, pages of skills, details and readable text.
 * Requests get their address from `address`, which adds the query, and share one timeout. Answers
 * are treated as incomplete: missing fields become defaults or stay undefined, while a failed
 * request rejects, except in `fetchSkillMarkdown`, which first tries another file. Nothing is kept
 * between calls.
 */
import { fetchUrlJson, fetchUrlText } from "../../shell/desktopBridge/outsideFetch.ts";
import { serviceAddress } from "../../shell/services.ts";

/**
 * `useCataloguePages` multiplies this by the page number to see whether more follows, so it must
 * be the size that is requested: with a total of 50, page 2 reaches 48 and a third page remains.
 */
export const SKILL_HUB_PAGE_SIZE = 24;
const REQUEST = { timeout: 20_000 };

export interface SkillHubCategory {
  key: string;
  active?: boolean;
  sortOrder?: number;
  name?: string;
  nameEn?: string;
}

export interface SkillHubSkill {
  /** The skill's ID in the catalogue, and also the name under which it is installed. */
  slug: string;
  name?: string;
  description?: string;
  description_zh?: string;
  version?: string;
  iconUrl?: string;
  installs?: number;
  downloads?: number;
  stars?: number;
  labels?: Record<string, string>;
}

export interface SkillHubQuery {
  keyword: string;
  category: string;
  sortBy: string;
}

interface DetailAnswer {
  skill?: {
    displayName?: string;
    summary?: string;
    summary_zh?: string;
    category?: string;
    githubAuthorLogin?: string;
    sourceUrl?: string;
    stats?: Pick<SkillHubSkill, "downloads" | "installs" | "stars">;
  };
  latestVersion?: { version?: string };
  owner?: { handle?: string };
  securityReports?: Record<string, { status?: string; statusText?: string } | null>;
}

/** Parameters without a value are left out of the address. */
function address(path: string, query: Record<string, string | number | undefined> = {}): string {
  // Leaves out 0 and empty text as well as undefined. Page numbers therefore have to start at 1; a
  // page 0 would vanish from the address.
  const given = Object.entries(query).flatMap(([name, value]) => (value ? [[name, String(value)]] : []));
  const search = String(new URLSearchParams(given));
  return `${serviceAddress("skillHub", path)}${search && `?${search}`}`;
}

/**
 * Encoding keeps the slug within one segment of the path: "a/b" becomes "a%2Fb".
 */
const skillPath = (slug: string) => `/api/v1/skills/${encodeURIComponent(slug)}`;

/** The external catalogue of skills. Use it only if this installation has an address for it. */
export const skillHubClient = {
  async listCategories(): Promise<SkillHubCategory[]> {
    const { items } = await fetchUrlJson<{ items?: SkillHubCategory[] }>(
      address("/api/v1/categories"),
      REQUEST,
    );
    // A category without `active` is dropped too, and one without `sortOrder` sorts as 0.
    return (items ?? [])
      .filter(({ active }) => active)
      .sort((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0));
  },

  /** Leaves out skills for which the user would have to get an API key. */
  async listSkills(page: number, { keyword, category, sortBy }: SkillHubQuery) {
    const labels = "requires_api_key:false";
    const query = { page, pageSize: SKILL_HUB_PAGE_SIZE, sortBy, order: "desc", labels, keyword, category };
    const { code, message, data } = await fetchUrlJson<{
      code: number;
      message?: string;
      data?: { total?: number; skills?: SkillHubSkill[] };
    }>(address("/api/skills", query), REQUEST);
    // A refusal can arrive in an answer that was itself received properly, so the code in the body
    // has to be checked.
    if (code !== 0) throw new Error(message || "SkillHub request failed");
    // Checks the labels again in the answer; a skill without the label is dropped as well. A page
    // may thus hold fewer than 24 skills while `total` still counts them, so paging must go by
    // `total`, not by the length of the list.
    const skills = (data?.skills ?? []).filter((skill) => skill.labels?.requires_api_key === "false");
    return { total: data?.total ?? 0, skills };
  },

  async getSkillDetail(slug: string) {
    const { skill, latestVersion, owner, securityReports } = await fetchUrlJson<DetailAnswer>(
      address(skillPath(slug)),
      REQUEST,
    );
    // Reports that are null disappear, and one without a status counts as "unknown".
    return {
      displayName: skill?.displayName ?? slug,
      summary: skill?.summary,
      summaryZh: skill?.summary_zh,
      version: latestVersion?.version,
      category: skill?.category,
      author: skill?.githubAuthorLogin ?? owner?.handle,
      sourceUrl: skill?.sourceUrl,
      stats: skill?.stats,
      security: Object.entries(securityReports ?? {}).flatMap(([by, report]) =>
        report ? { by, status: report.status ?? "unknown", statusText: report.statusText } : [],
      ),
    };
  },

  async fetchSkillMarkdown({ slug, version }: SkillHubSkill): Promise<string> {
    for (const path of ["SKILL.md", "README.md"]) {
      // A failed request counts like a blank file, so README.md still gets its turn. If both fail,
      // even because of the network, the caller sees only the error below.
      const answer = await fetchUrlText(address(`${skillPath(slug)}/file`, { path, version }), REQUEST).catch(
        () => undefined,
      );
      if (answer?.body.trim()) return answer.body;
    }
    throw new Error(`No readable content for ${slug}`);
  },

  // Only builds the address and requests nothing. Without a version, just the slug is sent.
  buildDownloadUrl: ({ slug, version }: SkillHubSkill) => address("/api/v1/download", { slug, version }),
};
