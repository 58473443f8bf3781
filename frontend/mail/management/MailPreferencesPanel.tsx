import { LoaderCircle } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { isSingleAddress } from "../../../shared/mail.ts";
import { MAX_SIGNATURE_HTML_LENGTH, sanitizeSignatureHtml } from "../../../shared/mailSignature.ts";
import { useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { failureText, showFailure } from "../../shell/toasts/showFailure.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { Button } from "../../shell/ui/Button.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { jovMailSettings } from "../api/jovMailClient.ts";
import { mail } from "../api/mail.ts";
import { MailSignatureEditor, SIGNATURE_LOOK } from "./MailSignatureEditor.tsx";
import { SectionHead } from "./SectionHead.tsx";

export function MailPreferencesPanel() {
  const { signature: texts, preferences } = useTexts(mailTexts);
  const [signature, setSignature] = useState("");
  const [replyAddress, setReplyAddress] = useState("");
  const [activity, setActivity] = useState<"loading" | "saving" | undefined>("loading");
  const [loadError, setLoadError] = useState("");
  const [hasEdits, setHasEdits] = useState(false);
  useUnsavedEdits("mail-preferences", hasEdits);

  const load = useCallback(async () => {
    setActivity("loading");
    setLoadError("");
    try {
      const [stored, cloud] = await Promise.all([mail.preferences.get(), jovMailSettings.get()]);
      setSignature(stored.signatureHtml || stored.signature);
      setReplyAddress(cloud.default_reply_email ?? "");
    } catch (error) {
      setLoadError(failureText(error));
    }
    setActivity(undefined);
  }, []);
  useEffect(() => void load(), [load]);

  async function save(): Promise<void> {
    const { addToast } = useToastStore.getState();
    const address = replyAddress.trim();
    if (address && !isSingleAddress(address)) {
      addToast({ type: "warning", title: preferences.invalidReplyEmail });
      return;
    }
    setActivity("saving");
    try {
      const [saved] = await Promise.all([
        mail.preferences.save({ signatureHtml: signature }),
        jovMailSettings.set(address),
      ]);
      setSignature(saved.signatureHtml);
      setHasEdits(false);
      addToast({ type: "success", title: preferences.saved });
    } catch (error) {
      showFailure(preferences.saveFailed, error);
    }
    setActivity(undefined);
  }

  if (activity === "loading") return <LoadingState />;
  // Shows no form: its empty fields would delete the stored signature at the next save.
  if (loadError) return <ErrorState title={preferences.loadFailed} detail={loadError} onRetry={load} />;
  const preview = sanitizeSignatureHtml(signature);
  return (
    <div className="space-y-3">
      <SectionHead
        title={texts.sectionTitle}
        description={texts.sectionSubtitle}
        aside={<Badge tone="accent">{texts.autoAppend}</Badge>}
      />
      <div>
        <p className="mb-1 flex flex-wrap items-baseline justify-between gap-x-3">
          <span className="font-medium text-list text-secondary">{texts.contentLabel}</span>
          <span className="text-muted text-note">{texts.applyDescription}</span>
        </p>
        <MailSignatureEditor
          value={signature}
          onChange={(html) => {
            setSignature(html);
            setHasEdits(true);
          }}
        />
        <p className="mt-1 flex justify-between text-muted text-note">
          <span>{texts.formatHint}</span>
          <span className="tabular-nums">{`${signature.length}/${MAX_SIGNATURE_HTML_LENGTH}`}</span>
        </p>
      </div>
      <section aria-label={texts.previewLabel} className="rounded-card bg-sunken px-3 py-2 text-body">
        <p className="font-medium text-muted text-note">{texts.previewLabel}</p>
        <p className="text-muted">{texts.previewBody}</p>
        <p className="text-muted">--</p>
        {preview ? (
          <div
            className={SIGNATURE_LOOK}
            // A click on a link in the signature would load its page in place of the whole program.
            onClickCapture={(event) => event.preventDefault()}
            // biome-ignore lint/security/noDangerouslySetInnerHtml: it has just been sanitised
            dangerouslySetInnerHTML={{ __html: preview }}
          />
        ) : (
          <p className="text-muted italic">{texts.previewEmpty}</p>
        )}
      </section>
      {!productEdition.isDomestic && (
        <div className="space-y-2 pt-2">
          <SectionHead title={preferences.replySectionTitle} description={preferences.replySectionSubtitle} />
          <Input
            type="email"
            aria-label={preferences.replySectionTitle}
            placeholder="sales@example.com"
            value={replyAddress}
            onChange={({ target }) => {
              setReplyAddress(target.value);
              setHasEdits(true);
            }}
          />
        </div>
      )}
      <div className="flex justify-end">
        <Button disabled={activity === "saving"} onClick={() => void save()}>
          {activity === "saving" && <LoaderCircle size={14} className="animate-spin" />}
          {activity === "saving" ? preferences.saving : preferences.save}
        </Button>
      </div>
    </div>
  );
}
