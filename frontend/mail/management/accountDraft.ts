import type { ImapSettings, MailAccountInput, MailAccountView, SmtpSettings } from "../../../shared/mail.ts";

/** Chosen instead of a provider, so that the host detects it from the address. */
export const AUTO = "auto";

/** The values of the account form. Server settings that a new account lacks come from the provider's preset. */
export interface AccountDraft extends Required<Omit<MailAccountInput, "id">> {
  id?: string;
  imap: Partial<ImapSettings>;
  smtp: Partial<SmtpSettings>;
}

export const NEW_ACCOUNT: AccountDraft = {
  email: "",
  name: "",
  displayName: "",
  provider: AUTO,
  authMode: "app-password",
  credential: "",
  enabled: true,
  defaultForSend: false,
  defaultForReceive: false,
  imap: {},
  smtp: {},
};

export function accountDraft(account: MailAccountView): AccountDraft {
  const { id, email, name, displayName = "", provider, authMode, imap, smtp } = account;
  const { enabled, defaultForSend, defaultForReceive } = account;
  const flags = { enabled, defaultForSend, defaultForReceive };
  return { id, email, name, displayName, provider, authMode, credential: "", ...flags, imap, smtp };
}

/** Converts the form's values for the host. Blank texts can stay, because the host treats them as missing. */
export function accountInput({ provider, ...draft }: AccountDraft): MailAccountInput {
  return { ...draft, ...(provider !== AUTO && { provider }) };
}
