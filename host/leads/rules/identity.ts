// The keys by which companies, contacts, channels and records are recognised when they are found again. They are stored
// in the database, so a new release must not change them.
import { createHash } from "node:crypto";
import { isRecord } from "../../../shared/isRecord.ts";
import { digitsOf, linkKey, normalizeDomain } from "../../../shared/leads/keys.ts";

export function normalizeText(text: string | null | undefined): string {
  return (text ?? "").normalize("NFKC").toLowerCase().replace(/\s+/g, " ").trim();
}

const NUMBER_KINDS = new Set(["phone", "mobile", "fax", "messaging"]);

/** The key under which a channel is stored, or "" for a value that is not worth storing. */
export function normalizeChannel(kind: string, rawValue: string): string {
  const value = rawValue.trim();
  if (kind === "domain") return normalizeDomain(value);
  if (NUMBER_KINDS.has(kind)) {
    const digits = digitsOf(value);
    return digits && value.startsWith("+") ? `+${digits}` : digits;
  }
  // Otherwise all people whose email address is given as "N/A" would become one person.
  if (kind === "email" && !value.includes("@")) return "";
  return isLinkKind(kind) ? linkKey(value) : value.toLowerCase();
}

export function isLinkKind(kind: string): boolean {
  return kind === "social" || kind === "website" || kind === "domain" || kind.includes("profile");
}

/** A digest of a JSON value. The order of the members in its objects makes no difference. */
export function fingerprint(value: unknown): string {
  return createHash("sha256")
    .update(JSON.stringify(value ?? null, sortMembers))
    .digest("hex");
}

function sortMembers(_name: string, value: unknown): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}
