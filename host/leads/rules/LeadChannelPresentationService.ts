import type { PresentedChannel } from "../../../shared/leads/companyDetail.ts";
import { linkKey, phoneKey } from "../../../shared/leads/keys.ts";
import { clean } from "../database/values.ts";
import { isLinkKind } from "./identity.ts";

/** Ids within a source. Nobody can be reached by them, so they are not shown. */
const TECHNICAL_KINDS = new Set(["place_id", "profile_id", "member_id", "people_info_id"]);

const SEPARATORS = /[,;\r\n]+/;
/** Splits a list only before a link, because a link may contain commas itself. */
const SEPARATORS_BEFORE_LINK = /[,;\r\n]+(?=\s*(?:https?:\/\/|www\.))/i;
const EMAIL_ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

export type StoredChannel = Partial<PresentedChannel> & { raw_value?: string };

/** Turns stored channels into what the user sees: one value per entry, without repeats. */
export class LeadChannelPresentationService {
  present(rows: StoredChannel[], { hidePersonalProfiles = false } = {}): PresentedChannel[] {
    const presented = new Map<string, PresentedChannel>();
    for (const row of rows) {
      const namespace = clean(row.namespace).toLowerCase();
      const kind = clean(row.kind).toLowerCase();
      if (!kind || TECHNICAL_KINDS.has(kind)) continue;
      if (hidePersonalProfiles && namespace === "linkedin" && kind.includes("profile")) continue;
      for (const value of this.split(kind, clean(row.value ?? row.raw_value))) {
        const key = this.canonicalKey(namespace, kind, value);
        if (!key || presented.has(key)) continue;
        presented.set(key, {
          namespace,
          kind,
          value,
          is_primary: row.is_primary ?? 0,
          is_verified: row.is_verified ?? 0,
          last_seen_at: row.last_seen_at ?? 0,
        });
      }
    }
    return [...presented.values()];
  }

  split(kind: string, raw: string): string[] {
    if (kind === "email") {
      return splitValues(raw)
        .map((piece) => piece.replace(/^[<\s]+|[>\s,.]+$/g, ""))
        .filter((piece) => EMAIL_ADDRESS.test(piece));
    }
    if (isPhoneKind(kind)) return splitValues(raw);
    if (isLinkKind(kind)) return splitValues(raw, SEPARATORS_BEFORE_LINK);
    return raw ? [raw] : [];
  }

  canonicalKey(namespace: string, kind: string, value: string): string | undefined {
    if (kind === "email") return `email:${value.toLowerCase()}`;
    if (isPhoneKind(kind)) {
      const digits = phoneKey(value);
      return digits ? `phone:${digits}` : undefined;
    }
    return `${namespace}:${kind}:${isLinkKind(kind) ? linkKey(value) : value.toLowerCase()}`;
  }
}

/** Splits a field that holds several values. */
export function splitValues(text: string, separators = SEPARATORS): string[] {
  return text.split(separators).map(clean).filter(Boolean);
}

/** The namespace under which a contact's channel is shown. For "social" the stored one names the platform. */
export function namespaceForKind(kind: string, storedNamespace = kind): string {
  if (kind === "social") return storedNamespace;
  if (isPhoneKind(kind) || kind === "fax") return "phone";
  if (kind.includes("profile")) return "linkedin";
  return kind === "website" ? "web" : kind;
}

function isPhoneKind(kind: string): boolean {
  return kind === "phone" || kind === "mobile";
}
