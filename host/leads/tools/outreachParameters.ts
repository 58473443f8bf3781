import { lenient, makeSchema, text, texts, type ValueOf } from "../../../runtime/loop/inputSchema.ts";
import type { OutreachResult } from "../../../shared/leads/outreach.ts";
import { distinctTexts } from "../database/values.ts";

const MAX_PRODUCTS = 20;
const MAX_EVIDENCE = 50;

const closed = <const Schema extends object>(schema: Schema) =>
  ({ ...schema, additionalProperties: false }) as const;

/** A full address of a page or a picture. */
const WEB_ADDRESS = lenient(text(), {
  read(written) {
    const url = URL.parse(String(written).trim());
    if (url?.protocol !== "http:" && url?.protocol !== "https:")
      throw new Error("必须是完整的 http/https URL");
    return url.href;
  },
});

const PROFILE_LISTS = {
  target_markets: texts(),
  purchase_signals: texts(),
  pain_points: texts(),
  value_propositions: texts(),
  tags: texts(),
};

const PROFILE = closed(
  makeSchema(
    {
      company_summary: text(),
      business_type: text(),
      founded_year: text(),
      employee_range: text(),
      headquarters: text(),
      buyer_profile: text(),
      ...PROFILE_LISTS,
      main_products: {
        type: "array",
        items: closed(makeSchema({ name: text(), category: text(), description: text() }, ["name"])),
      },
      confidence: { type: "string", enum: ["low", "medium", "high"] },
      evidence: {
        type: "array",
        items: closed(
          makeSchema({ field: text(), source_url: WEB_ADDRESS, note: text() }, ["field", "source_url"]),
        ),
      },
    },
    [
      "company_summary",
      "target_markets",
      "purchase_signals",
      "pain_points",
      "value_propositions",
      "tags",
      "main_products",
      "confidence",
      "evidence",
    ],
  ),
);

export const outreachParameters = makeSchema(
  {
    job_id: text("提示词中给出的开发任务 ID"),
    company_id: text("提示词中给出的公司 ID"),
    // What was not found out is no reason to write the whole report again.
    profile: lenient(PROFILE, {
      read: (profile) => ({
        ...Object.fromEntries(Object.keys(PROFILE_LISTS).map((name) => [name, []])),
        main_products: [],
        evidence: [],
        confidence: "low",
        ...Object(profile),
      }),
    }),
    primary_product: closed(
      makeSchema({ name: text(), image_url: WEB_ADDRESS, source_url: WEB_ADDRESS }, ["name"]),
    ),
    draft: closed(
      makeSchema(
        {
          language: text(),
          recipient_name: text(),
          recipient_email: text(),
          subject: text(),
          body: text(),
          rationale: text(),
        },
        ["language", "subject", "body"],
      ),
    ),
    needs_review: { type: "boolean", description: "关键事实或收件人不确定时设为 true" },
  },
  ["job_id", "company_id", "profile", "draft"],
);

/** As it is stored. */
export function outreachResultOf(input: ValueOf<typeof outreachParameters>): OutreachResult {
  const { profile, primary_product: product, draft } = input;
  return {
    jobId: input.job_id,
    companyId: input.company_id,
    needsReview: input.needs_review ?? false,
    primaryProduct: product
      ? { name: product.name, imageUrl: product.image_url ?? null, sourceUrl: product.source_url ?? null }
      : null,
    draft: {
      language: draft.language,
      recipientName: draft.recipient_name ?? null,
      recipientEmail: draft.recipient_email ?? null,
      subject: draft.subject,
      body: draft.body,
      rationale: draft.rationale ?? null,
    },
    profile: {
      companySummary: profile.company_summary,
      businessType: profile.business_type ?? null,
      foundedYear: profile.founded_year ?? null,
      employeeRange: profile.employee_range ?? null,
      headquarters: profile.headquarters ?? null,
      buyerProfile: profile.buyer_profile ?? null,
      targetMarkets: distinctTexts(profile.target_markets),
      purchaseSignals: distinctTexts(profile.purchase_signals),
      painPoints: distinctTexts(profile.pain_points),
      valuePropositions: distinctTexts(profile.value_propositions),
      tags: distinctTexts(profile.tags),
      mainProducts: profile.main_products.slice(0, MAX_PRODUCTS),
      confidence: profile.confidence,
      evidence: profile.evidence
        .slice(0, MAX_EVIDENCE)
        .map(({ field, source_url: sourceUrl, note }) => ({ field, sourceUrl, note })),
    },
  };
}
