/*
 * Shows a form in the conversation where the user enters the credential for a prepared mail
 * account and has it tested. On submit it loads the account, saves it with the credential and the
 * servers shown, and then tests both servers. If both let the user in, the card is marked
 * "accepted" in the chat store, and with that action the component draws a short confirmation in
 * place of the form. A failure at any step ends up as a notice in the form, which stays open for
 * another try.
 */
import { CircleCheck, KeyRound, LoaderCircle, Mail, ShieldCheck } from "lucide-react";
import { Tooltip } from "radix-ui";
import { type SubmitEvent, useState } from "react";
import type { MailAuthMode } from "../../shared/mail.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { InlineNotice } from "../settings/views/InlineNotice.tsx";
import type { NoticeCardProps } from "../shell/features/Feature.ts";
import { failureInWords } from "../shell/i18n/failureInWords.ts";
import { format, useTexts } from "../shell/i18n/language.ts";
import { mailSetupTexts } from "../shell/i18n/texts/emailAccounts.ts";
import { failureText } from "../shell/toasts/showFailure.ts";
import { Button } from "../shell/ui/Button.tsx";
import { credentialField } from "../shell/ui/credentialField.ts";
import { Input } from "../shell/ui/Input.tsx";
import { SegmentedControl } from "../shell/ui/SegmentedControl.tsx";
import { TooltipContent } from "../shell/ui/Tooltip.tsx";
import { mail } from "./api/mail.ts";
import { CredentialHint } from "./management/CredentialHint.tsx";

/**
 * Here the user enters the password for a mail account that the agent has prepared. It goes straight to the host and
 * never into the conversation.
 */
export default function EmailAccountSetupCard({
  conversationId,
  messageId,
  toolCallId,
  card,
  settledAction,
}: NoticeCardProps) {
  // All hooks stand above the early returns, because React needs the same hooks in the same order
  // in each render.
  const texts = useTexts(mailSetupTexts);
  // The typed credential is held only in the state of this component until it is sent, and is
  // cleared after a successful test.
  const [credential, setCredential] = useState("");
  const [authMode, setAuthMode] = useState<MailAuthMode>("app-password");
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  // A card of another type, or one without the account's data, draws nothing. The fields can
  // therefore be read below without further checks.
  if (card.type !== "email-account-setup" || !card.emailAccountSetup) return null;
  const { accountId, name, email, provider, imapHost, imapPort, smtpHost, smtpPort } = card.emailAccountSetup;

  // "accepted" is the action that `saveAndTest` records, so a settled card no longer offers a
  // field for the password.
  if (settledAction === "accepted") {
    return (
      <p role="status" className="mt-3 flex items-center gap-1.5 text-list text-success">
        <CircleCheck size={15} className="shrink-0" />
        {format(texts.bound, { email })}
      </p>
    );
  }

  // Runs load, save and test strictly one after the other. Each step may throw, which skips the
  // rest and leads to the one `catch` below.
  async function saveAndTest(event: SubmitEvent): Promise<void> {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    setBusy(true);
    // Removes the message of the last try, so it does not stand beside the running test.
    setError("");
    try {
      // Fetched anew, so the save uses the id and email that the account has now. If it cannot be
      // fetched, nothing is saved.
      const account = await mail.accounts.get(accountId);
      // Saves the servers that this card shows, even if the account has been changed since.
      const servers = { imap: { host: imapHost, port: imapPort }, smtp: { host: smtpHost, port: smtpPort } };
      // Saving has to come before the test: the test gets only the account's id, not the
      // credential. What was saved therefore stays saved when the test fails, and the next submit
      // writes over it.
      await mail.accounts.save({ id: account.id, email: account.email, authMode, credential, ...servers });
      const { ok, imap, smtp } = await mail.accounts.test(accountId, "both");
      // Names each server, because both often return the same message.
      const messages = [
        imap && `IMAP ${imap.ok ? texts.signedIn : failureInWords(imap)}`,
        smtp && `SMTP ${smtp.ok ? texts.signedIn : failureInWords(smtp)}`,
      ];
      // Thrown so that a refused sign-in takes the same way to the user as a failed request. If
      // IMAP works and SMTP does not, the message has both parts, joined by the separator. A
      // server without a result is left out.
      if (!ok) throw new Error(messages.filter(Boolean).join(texts.errorSeparator));
      // Reached only on success. After a failure the field keeps its content, so the user can
      // correct it.
      setCredential("");
      // The three ids find this one card in the store, so other cards in the same conversation
      // stay open.
      useChatStore.getState().setToolCallNoticeCardAction(conversationId, messageId, toolCallId, "accepted");
    } catch (failure) {
      setError(failureText(failure));
    }
    // Runs after success and failure alike, since the `catch` does not throw again. Otherwise the
    // button would stay disabled.
    setBusy(false);
  }

  // Also serves as the accessible name of the field, so screen readers learn which kind of
  // credential is wanted.
  const placeholder = authMode === "app-password" ? texts.placeholderAppPassword : texts.placeholderOAuth;
  return (
    <form
      aria-label={texts.title}
      className="mt-3 max-w-120 space-y-3 rounded-card border border-border bg-card p-4 text-list"
      onSubmit={saveAndTest}
    >
      <div className="flex items-center gap-3">
        <span className="grid size-9 shrink-0 place-items-center rounded-row bg-accent-soft text-accent">
          <Mail size={17} />
        </span>
        <div className="min-w-0 flex-1">
          <p className="font-semibold text-body leading-5">{texts.title}</p>
          <p className="truncate text-muted">{name && name !== email ? `${name} · ${email}` : email}</p>
        </div>
        <Tooltip.Root delayDuration={150}>
          <Tooltip.Trigger asChild>
            <Button variant="ghost" size="icon-xs" aria-label={texts.securityAria}>
              <ShieldCheck size={16} />
            </Button>
          </Tooltip.Trigger>
          <TooltipContent side="bottom" align="end" sideOffset={4} className="max-w-64">
            {texts.securityTip}
          </TooltipContent>
        </Tooltip.Root>
      </div>
      {/* The model chose these servers, perhaps because a foreign mail told it to, so the user has to see them. They
         are never cut short: the end of a host name tells whose it is. */}
      <div className="rounded-row bg-sunken px-3 py-2 text-note">
        <p className="mb-1 text-muted">{texts.servers}</p>
        <dl className="grid select-text grid-cols-[auto_1fr] gap-x-3 font-mono">
          <dt className="text-muted">IMAP</dt>
          <dd className="break-all">{`${imapHost}:${imapPort}`}</dd>
          <dt className="text-muted">SMTP</dt>
          <dd className="break-all">{`${smtpHost}:${smtpPort}`}</dd>
        </dl>
      </div>
      <SegmentedControl
        label={texts.authMode}
        value={authMode}
        options={[
          { value: "app-password", label: texts.authModeAppPassword },
          { value: "oauth2-access-token", label: texts.authModeOAuth },
        ]}
        onChange={setAuthMode}
      />
      <div className="relative">
        <KeyRound size={15} className="pointer-events-none absolute top-2.5 left-3 text-muted" />
        <Input
          {...credentialField}
          name="tavo-chat-mail-credential"
          aria-label={placeholder}
          placeholder={placeholder}
          className="pl-9"
          value={credential}
          onChange={({ target }) => setCredential(target.value)}
        />
      </div>
      {authMode === "app-password" && <CredentialHint provider={provider} />}
      {error && <InlineNotice tone="danger">{error}</InlineNotice>}
      <div className="flex justify-end">
        <Button type="submit" disabled={isBusy || !credential.trim()}>
          {isBusy && <LoaderCircle size={14} className="animate-spin" />}
          {isBusy ? texts.testing : texts.saveAndTest}
        </Button>
      </div>
    </form>
  );
}
