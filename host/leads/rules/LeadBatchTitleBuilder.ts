import type { MadeTitle } from "../../../shared/leads/searchTasks.ts";
import { PART_SEPARATOR } from "../../../shared/leads/sources.ts";
import { clean, distinctTexts } from "../database/values.ts";
import { LeadSourceClassifier } from "./LeadSourceClassifier.ts";
import { foldSpaces, withoutMention } from "./SearchMetadataExtractor.ts";

const TITLE_LENGTH = 72;

/** How requests begin, such as "请帮我找一下" or "please search for". A title leaves this out. */
const SEARCH_PREFIX =
  /^(?:(?:请|麻烦)?你?(?:帮我|帮忙|给我)?(?:搜索|查找|寻找|查询|开发(?!商|区)|搜|找)(?:一下|一些|一批)?|(?:please )?(?:help me )?(?:find(?: me)?|search(?: for)?|look for)\b)/i;

/** A reply that only tells the agent to go on, and so cannot serve as a title. */
const GENERIC_REQUEST =
  /^(?:继续(?:搜索|查找|开发|找)?|再(?:来|找|搜|试)(?:一些|一次|一批|几个|点)?|更多|好的?|可以|是的?|确认|开始|重试|(?:帮我)?(?:找|开发|搜索)客户|ok(?:ay)?|yes|go on|go ahead|continue|more|retry|try again)吧?[\s。！.!]*$/i;

/**
 * A request about companies that are already stored, such as one sent from the customer page. It names nothing to
 * search for.
 */
const NON_BUSINESS_REQUEST =
  /^(?:请|帮我)*(?:测试|导出|补全)|客户选择集|customer selection|selection_?id|campaign_?id|agent_lead_|^test\b/i;

const LINK_OR_DOMAIN = /^https?:\/\/|^[\w.-]+\.[a-z]{2,}$/i;

export interface BatchTitleInput {
  userRequest: string | null;
  keywords: string[];
  region: string | null;
  /** The keys of the sources searched, such as "map". */
  sources: string[];
}

/** Makes a search batch's title: from the user's words if they name a subject, otherwise from the tools' input. */
export class LeadBatchTitleBuilder {
  readonly #sources: LeadSourceClassifier;

  constructor(sources = new LeadSourceClassifier()) {
    this.#sources = sources;
  }

  build(input: BatchTitleInput): string {
    const request = this.#subjectOf(input.userRequest);
    if (request) return request;
    const { parts, source } = this.#partsOf(input);
    const kind = source ? `${this.#sources.labelForChannel(source)}客户` : "客户开发";
    return [...parts, kind].join(PART_SEPARATOR).slice(0, TITLE_LENGTH);
  }

  /** The parts of a title that is made from the tools' input, or null if the user's words are the title. */
  madeFrom(input: BatchTitleInput): MadeTitle | null {
    return this.#subjectOf(input.userRequest) ? null : this.#partsOf(input);
  }

  #partsOf({ keywords, region, sources }: BatchTitleInput): MadeTitle {
    const keyword = distinctTexts(keywords).find((each) => !LINK_OR_DOMAIN.test(each)) ?? "";
    return { parts: [clean(region), keyword].filter(Boolean), source: sources.find(Boolean) ?? null };
  }

  #subjectOf(userRequest: string | null): string {
    const request = foldSpaces(withoutMention(userRequest));
    const subject = request.replace(SEARCH_PREFIX, "").trim();
    if (subject && !GENERIC_REQUEST.test(request) && !NON_BUSINESS_REQUEST.test(request)) {
      return subject.slice(0, TITLE_LENGTH);
    }
    return "";
  }
}
