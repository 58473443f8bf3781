import { Send } from "lucide-react";
import { type ChangeEvent, useState } from "react";
import type { OutreachDraftEdit, StoredOutreachDraft } from "../../../shared/leads/outreach.ts";
import { mailProvider } from "../../mail/mailProvider.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { Button } from "../../shell/ui/Button.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { TextArea } from "../../shell/ui/TextArea.tsx";
import { FailureLine, Field } from "../controls.tsx";
import { leadManagementClient } from "../leadManagementClient.ts";
import { formatLeadDateTime, joinParts } from "../vocabulary.ts";
import { Section } from "./pieces.tsx";
import { keepMail, useUnsavedDrafts } from "./unsavedDrafts.ts";

interface OutreachDraftEditorProps {
  companyId: string;
  stored: StoredOutreachDraft;
  /** Resolves when `stored` has been read anew. */
  onChanged: () => Promise<unknown>;
}

export function OutreachDraftEditor({ companyId, stored, onChanged }: OutreachDraftEditorProps) {
  const { mail, drawer } = useTexts(leadTexts);
  /** Lies over the stored draft, so that reading that anew takes nothing away that the user has typed. */
  const edits = useUnsavedDrafts(({ mails }) => mails[stored.jobId]);
  const setEdits = (changed: Partial<OutreachDraftEdit>) => keepMail(stored.jobId, changed);
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState("");
  const form = { ...stored, ...edits };
  const [subject, body, recipient] = [form.subject.trim(), form.body.trim(), form.recipientEmail?.trim()];
  const isSent = stored.status === "sent";

  const bound = (name: keyof OutreachDraftEdit) => ({
    value: form[name] ?? "",
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setEdits({ ...edits, [name]: target.value }),
  });

  async function save(fallback: string, afterwards?: () => Promise<unknown>) {
    setError("");
    setSaving(true);
    try {
      const recipientName = form.recipientName?.trim() || null;
      await leadManagementClient.updateOutreachDraft(companyId, {
        recipientName,
        recipientEmail: recipient || null,
        subject,
        body,
      });
      await afterwards?.();
      await onChanged();
      setEdits({});
    } catch (failure) {
      setError(failureText(failure) || fallback);
    }
    setSaving(false);
  }

  async function send(to: string) {
    const message = format(drawer.sendConfirmMessage, { recipient: to });
    if (
      !(await requestFrontendConfirmation({
        title: drawer.sendConfirmTitle,
        message,
        confirmText: drawer.sendConfirmConfirm,
      }))
    )
      return;
    await save(drawer.sendError, async () => {
      // Whoever tries again after the mail has left, and only the mark has failed, sends no second one.
      const idempotencyKey = JSON.stringify([stored.jobId, stored.sentAt, to, subject, body]);
      await mailProvider.sendMessage({ to: [to], subject, text: body, idempotencyKey });
      await leadManagementClient.markOutreachDraftSent(companyId, stored.jobId);
    });
  }

  const badge = isSent ? (
    <Badge tone="success">{format(mail.sent, { date: formatLeadDateTime(stored.sentAt) })}</Badge>
  ) : (
    <Badge>{mail.draft}</Badge>
  );
  return (
    <Section title={mail.title} badge={badge}>
      <fieldset disabled={isSaving} className="grid min-w-0 grid-cols-2 gap-2">
        <Field label={mail.recipientName}>
          <Input {...bound("recipientName")} />
        </Field>
        <Field label={mail.recipientEmail}>
          <Input type="email" {...bound("recipientEmail")} />
        </Field>
        <Field label={mail.subject} className="col-span-2">
          <Input {...bound("subject")} />
        </Field>
        <Field label={mail.body} className="col-span-2">
          <TextArea className="field-sizing-content min-h-20" {...bound("body")} />
        </Field>
        <p className="wrap-anywhere col-span-2 text-muted text-note">
          {joinParts(stored.language, stored.rationale)}
        </p>
        <FailureLine message={error} className="col-span-2" />
        <div className="col-span-2 flex justify-end gap-2">
          <Button
            variant="outline"
            disabled={!subject || !body}
            onClick={() => save(drawer.saveOutreachError)}
          >
            {mail.save}
          </Button>
          <Button
            variant={isSent ? "outline" : "default"}
            disabled={!subject || !body || !recipient}
            onClick={() => recipient && send(recipient)}
          >
            <Send size={14} />
            {isSent ? mail.sendAgain : mail.send}
          </Button>
        </div>
      </fieldset>
    </Section>
  );
}
