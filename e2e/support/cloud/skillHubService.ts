/*
 * Serves a skill catalogue from two hosts: `hub` answers lists and details, `content` holds the
 * files. Requests for a file at the hub are redirected, so a client must follow to the other host
 * to get any bytes.
 */
import { Reply, type StandIn } from "./StandIn.ts";

/**
 * `markdown` and `archive` are the file contents and are left out of the lists. Without an archive
 * the skill is still listed, but its download ends in a 404.
 */
export interface HubSkill {
  slug: string;
  version: string;
  markdown: string;
  archive?: Uint8Array;
  name?: string;
  description?: string;
  description_zh?: string;
}

/** The catalogue of skills. As the real one it keeps its files on another host, `content`. */
export function serveSkillHub(hub: StandIn, content: StandIn, skills: HubSkill[]): void {
  // The entries stand out of their `sortOrder` and include an inactive one, so sorting and
  // filtering are left to the client.
  hub.route("GET", "/api/v1/categories", {}, () => ({
    items: [
      { key: "trade", name: "外贸", nameEn: "Trade", active: true, sortOrder: 2 },
      { key: "office", name: "办公", nameEn: "Office", active: true, sortOrder: 1 },
      { key: "retired", name: "停用", nameEn: "Retired", active: false, sortOrder: 0 },
    ],
  }));
  // Only the page, its size and the keyword shape the answer; results keep the order of `skills`.
  const listQuery = ["page", "pageSize", "sortBy", "order", "labels", "keyword?", "category?"];
  hub.route("GET", "/api/skills", { query: listQuery }, ({ query: { page, pageSize, keyword = "" } }) => {
    // The keyword is matched against the slug alone and case counts. The total is taken before
    // slicing: 45 matches with a page size of 20 give a third page of 5 and a total of 45.
    const found = skills.filter(({ slug }) => slug.includes(keyword));
    const listed = found
      .slice((Number(page) - 1) * Number(pageSize), Number(page) * Number(pageSize))
      .map(({ markdown: _, archive: __, ...skill }) => ({
        ...skill,
        installs: 1234,
        stars: 56,
        labels: { requires_api_key: "false" },
      }));
    return { code: 0, data: { total: found.length, skills: listed } };
  });

  // The address is read when a request comes, not when the routes are set up.
  const redirect = (path: string) => new Reply(302, "", { Location: content.url + path });
  hub.route("GET", "/api/v1/download", { query: ["slug", "version?"] }, ({ query }) =>
    redirect(`/${query.slug}.zip`),
  );
  // These routes are made once for the skills present now. One pushed to the array later would
  // appear in the list but have no details or files; changed fields of a present one do show,
  // because the handlers read them at each request.
  for (const skill of skills) {
    const path = `/api/v1/skills/${skill.slug}`;
    hub.route("GET", path, {}, () => ({
      skill: {
        displayName: skill.name,
        summary: skill.description,
        summary_zh: skill.description_zh,
        category: "trade",
      },
      latestVersion: { version: skill.version },
      owner: { handle: "mei" },
      securityReports: { scanner: { status: "benign", statusText: "No risk found" } },
    }));
    hub.route("GET", `${path}/file`, { query: ["path", "version?"] }, () => redirect(`/${skill.slug}.md`));
    content.route("GET", `/${skill.slug}.md`, {}, () => new Reply(200, skill.markdown));
    content.route("GET", `/${skill.slug}.zip`, {}, () => new Reply(skill.archive ? 200 : 404, skill.archive));
  }
}
