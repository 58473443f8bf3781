import type {
  LeadChannelCandidate,
  LeadCompanyCandidate,
  LeadContactCandidate,
  LeadIngestBatch,
} from "../ingest/records.ts";

const NAMESPACES: Record<string, string> = { mobile: "phone", website: "web", person_profile: "linkedin" };

export function channel(
  kind: string,
  value: string,
  rest: Partial<LeadChannelCandidate> = {},
): LeadChannelCandidate {
  return { namespace: NAMESPACES[kind] ?? kind, kind, value, isPrimary: false, ...rest };
}

export function company(name: string, rest: Partial<LeadCompanyCandidate> = {}): LeadCompanyCandidate {
  return { sourceIndex: 0, name, channels: [], raw: { name }, ...rest };
}

export function contact(
  fullName: string,
  employer: LeadCompanyCandidate,
  rest: Partial<LeadContactCandidate> = {},
): LeadContactCandidate {
  return { sourceIndex: 0, fullName, company: employer, channels: [], raw: { fullName }, ...rest };
}

/** Makes a tool's complete result, in which each record is numbered by its position. */
export function resultOf(lists: Partial<LeadIngestBatch>): LeadIngestBatch {
  const numbered = <Item>(items: Item[] = []) => items.map((item, sourceIndex) => ({ ...item, sourceIndex }));
  return {
    companies: numbered(lists.companies),
    contacts: numbered(lists.contacts),
    trades: numbered(lists.trades),
    shipping: numbered(lists.shipping),
    snapshots: lists.snapshots ?? [],
  };
}
