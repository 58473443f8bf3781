// SQL conditions on the ways to contact companies and people (`entity_channels ch`), shared by lists, filters, views
// and cleanup rules.
import { literals } from "./sql.ts";

const SOCIAL_NAMESPACES = ["linkedin", "facebook", "instagram", "twitter", "youtube", "tiktok"];

export const IS_EMAIL = "ch.kind = 'email'";
export const IS_PHONE = "ch.kind IN ('phone', 'mobile')";
export const IS_EMAIL_OR_PHONE = "ch.kind IN ('email', 'phone', 'mobile')";
export const IS_SOCIAL = `ch.namespace IN ${literals(SOCIAL_NAMESPACES)}`;

/** The kinds of contact for which a company has a column of its own. */
export const MAIN_CHANNELS = { email: IS_EMAIL, phone: IS_PHONE, linkedin: "ch.namespace = 'linkedin'" };

export const BEST_CHANNEL_FIRST = "ch.is_primary DESC, ch.last_seen_at DESC, ch.id";

/** SQL that follows FROM: the channels of the company `c` that meet `test`, including those of its contacts. */
export function channelsOfCompany(test: string): string {
  return `entity_channels ch WHERE ch.company_id = c.id AND ${test}`;
}

export function hasChannel(test: string): string {
  return `EXISTS (SELECT 1 FROM ${channelsOfCompany(test)})`;
}

/** SQL for the columns `email`, `phone` and `linkedin`: the best of the company's own channels of each kind. */
export const MAIN_CHANNEL_COLUMNS = Object.entries(MAIN_CHANNELS)
  .map(
    ([column, test]) =>
      `(SELECT ch.raw_value FROM ${channelsOfCompany(test)} AND ch.contact_id IS NULL
        ORDER BY ${BEST_CHANNEL_FIRST} LIMIT 1) AS ${column}`,
  )
  .join(", ");
