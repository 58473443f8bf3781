import { LoaderCircle, TriangleAlert } from "lucide-react";
import { useId, useState } from "react";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { FieldLabel } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { jovMailClient } from "../api/jovMailClient.ts";
import { formatCount } from "./formatting.ts";

interface MigrateCreditDialogProps {
  /** The account's credit outside of this program, which can be moved into it. If unknown, any amount is accepted. */
  jovCredit: number | null | undefined;
  onClose: () => void;
  onMigrated: () => void;
}

/** Mounted only while it is open, so that it starts with an empty field each time. */
export function MigrateCreditDialog({ jovCredit, onClose, onMigrated }: MigrateCreditDialogProps) {
  const { t, format } = useI18n();
  const { migrate: texts, common } = useTexts(cloudMailTexts);
  const { addToast } = useToastStore.getState();
  const fieldId = useId();
  const [typed, setTyped] = useState("");
  const [step, setStep] = useState<"input" | "confirm" | "submitting">("input");
  const amount = Number(typed);
  const most = { count: formatCount(jovCredit) };
  const isSubmitting = step === "submitting";

  function objection(): string | undefined {
    if (!typed.trim()) return texts.required;
    if (!Number.isFinite(amount) || amount <= 0) return texts.invalidAmount;
    return amount > (jovCredit ?? Infinity) ? format(texts.exceedAmount, most) : undefined;
  }

  function next(): void {
    const title = objection();
    if (title) addToast({ type: "warning", title });
    else setStep("confirm");
  }

  async function migrate(): Promise<void> {
    setStep("submitting");
    const answer = await jovMailClient.migrateCredit(amount).catch(() => undefined);
    if (!answer?.Result) {
      const message = answer ? answer.MessageText || common.retryLater : common.networkError;
      addToast({ type: "error", title: texts.failed, message });
      setStep("confirm");
      return;
    }
    const counts = {
      before: formatCount(answer.Data?.BeforeCount),
      after: formatCount(answer.Data?.AfterCount),
    };
    addToast({ type: "success", title: texts.success, message: format(texts.successDetail, counts) });
    onMigrated();
    onClose();
  }

  // Without keys, React would turn the button "next" into "confirm", which would then already have the focus.
  const footer =
    step === "input" ? (
      <>
        <Button key="cancel" variant="ghost" onClick={onClose}>
          {t.common.cancel}
        </Button>
        <Button key="next" onClick={next}>
          {texts.next}
        </Button>
      </>
    ) : (
      <>
        <Button key="back" variant="ghost" disabled={isSubmitting} onClick={() => setStep("input")}>
          {texts.back}
        </Button>
        <Button key="confirm" disabled={isSubmitting} onClick={() => void migrate()}>
          {isSubmitting && <LoaderCircle size={14} className="animate-spin" />}
          {texts.confirm}
        </Button>
      </>
    );
  const warning = (
    <InlineNotice tone="danger" icon={<TriangleAlert size={14} />}>
      {step === "input" ? texts.warning : texts.irreversibleWarning}
    </InlineNotice>
  );
  return (
    <Dialog
      open
      title={texts.title}
      footer={footer}
      className="w-105"
      onClose={() => isSubmitting || onClose()}
      onEscape={step === "confirm" ? () => setStep("input") : undefined}
    >
      {step === "input" ? (
        <>
          {warning}
          <FieldLabel htmlFor={fieldId} isRequired className="mt-4">
            {texts.amountLabel}
          </FieldLabel>
          <Input
            id={fieldId}
            autoFocus
            type="number"
            min={1}
            step={1}
            placeholder={
              typeof jovCredit === "number"
                ? format(texts.currentCreditPlaceholder, most)
                : texts.amountPlaceholder
            }
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
            onKeyDown={({ key }) => key === "Enter" && next()}
          />
        </>
      ) : (
        <>
          <p className="mb-3 text-body">
            {texts.confirmPrefix}
            <b className="font-semibold text-accent tabular-nums">{formatCount(amount)}</b>
            {texts.confirmSuffix}
          </p>
          {warning}
        </>
      )}
    </Dialog>
  );
}
