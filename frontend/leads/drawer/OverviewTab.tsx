import type { CompanyOverview, TradeSummary } from "../../../shared/leads/companyDetail.ts";
import { isWebLink, linkKey } from "../../../shared/leads/keys.ts";
import type { StoredCompanyProfile } from "../../../shared/leads/outreach.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { formatCount } from "../vocabulary.ts";
import { ContactMethods, contactMethodsOf } from "./ContactMethods.tsx";
import { OutreachDraftEditor } from "./OutreachDraftEditor.tsx";
import { Fact, Paragraph, Section, WebLink } from "./pieces.tsx";

const CONFIDENCE_TONES = { low: "warning", medium: "neutral", high: "success" } as const;

/** What is known about a company. Sections without content are left out. */
export function OverviewTab({
  overview,
  onChanged,
}: {
  overview: CompanyOverview;
  onChanged: () => Promise<unknown>;
}) {
  const { drawer } = useTexts(leadTexts);
  const { company, enrichedProfile, outreachDraft, tradeSummary } = overview;
  const methods = contactMethodsOf(overview.channels);
  const hasMethods = Object.values(methods).some((channels) => channels.length > 0);
  const description = String(overview.profile.description || overview.mapRecord?.Description || "").trim();
  const hasTraded = tradeSummary.transaction_count > 0;
  if (!(hasMethods || description || outreachDraft || enrichedProfile || hasTraded)) {
    return <EmptyState title={drawer.nothingKnown} hint={drawer.nothingKnownHint} />;
  }
  return (
    <>
      {hasMethods && (
        <Section title={drawer.contactMethods}>
          <ContactMethods methods={methods} />
        </Section>
      )}
      {description && (
        <Section title={drawer.description}>
          <Paragraph>{description}</Paragraph>
        </Section>
      )}
      {outreachDraft && (
        <OutreachDraftEditor
          companyId={company.id}
          domain={company.primaryDomain}
          stored={outreachDraft}
          onChanged={onChanged}
        />
      )}
      {enrichedProfile && <Profile profile={enrichedProfile} />}
      {hasTraded && <TradeFigures summary={tradeSummary} />}
    </>
  );
}

function Profile({ profile }: { profile: StoredCompanyProfile }) {
  const { profile: texts, common } = useTexts(leadTexts);
  const { confidence, primaryProduct: product, evidence = [] } = profile;
  // The agent may name a field of the profile as "main_products", where the texts have `mainProducts`.
  const labelOf = (field: string) => {
    const name = field.replace(/_[a-z]/g, ([, letter = ""]) => letter.toUpperCase());
    return Object.hasOwn(texts, name) ? texts[name as keyof typeof texts] : field;
  };
  return (
    <Section
      title={texts.title}
      badge={confidence && <Badge tone={CONFIDENCE_TONES[confidence]}>{texts[confidence]}</Badge>}
    >
      <Paragraph>{profile.companySummary}</Paragraph>
      {product && (
        <Fact label={texts.primaryProduct}>
          <WebLink href={product.sourceUrl}>{product.name}</WebLink>
          {product.imageUrl && isWebLink(product.imageUrl) && (
            <img
              src={product.imageUrl}
              alt=""
              referrerPolicy="no-referrer"
              loading="lazy"
              className="max-h-28 rounded-row"
            />
          )}
        </Fact>
      )}
      {(["businessType", "foundedYear", "employeeRange", "headquarters", "buyerProfile"] as const).map(
        (name) => (
          <Fact key={name} label={texts[name]}>
            {profile[name]}
          </Fact>
        ),
      )}
      <Fact label={texts.mainProducts}>
        {profile.mainProducts?.map(({ name }) => name).join(common.listSeparator)}
      </Fact>
      {(["targetMarkets", "purchaseSignals", "painPoints", "valuePropositions", "tags"] as const).map(
        (name) => (
          <Fact key={name} label={texts[name]}>
            {profile[name]?.join(common.listSeparator)}
          </Fact>
        ),
      )}
      <Fact label={texts.evidence}>
        {evidence.length > 0 &&
          evidence.map(({ field, sourceUrl, note }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: entries have no id and never move
            <span key={index}>
              {note ?? labelOf(field)} <WebLink href={sourceUrl}>{linkKey(sourceUrl ?? "")}</WebLink>
            </span>
          ))}
      </Fact>
    </Section>
  );
}

function TradeFigures({ summary }: { summary: TradeSummary }) {
  const { trade } = useTexts(leadTexts);
  const amounts = summary.recorded_amounts.map(
    ({ currency, amount }) => `${formatCount(amount)}${currency ? ` ${currency}` : ""}`,
  );
  const figures = [
    [trade.transactions, summary.transaction_count],
    [trade.imports, summary.import_count],
    [trade.exports, summary.export_count],
    [trade.amount, amounts.join("\n") || null],
    [trade.last, summary.last_trade_date],
  ] as const;
  return (
    <Section title={trade.title}>
      <dl className="flex flex-wrap justify-between gap-x-5 gap-y-2">
        {figures.map(([label, value]) => (
          <div key={label}>
            <dt className="text-muted text-note">{label}</dt>
            <dd className="whitespace-pre-line font-medium tabular-nums">
              {typeof value === "number" ? formatCount(value) : (value ?? "—")}
            </dd>
          </div>
        ))}
      </dl>
    </Section>
  );
}
