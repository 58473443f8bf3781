import { useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { granted, jovMailClient } from "../api/jovMailClient.ts";

const ACTIONS = [
  { name: "cancelAll", question: "cancelAllMessage", success: "cancelSuccess" },
  { name: "resendAll", question: "resendAllMessage", success: "resendSuccess" },
] as const;

type Action = (typeof ACTIONS)[number];

export function BulkActions({ onDone }: { onDone: () => void }) {
  const { t } = useI18n();
  const texts = useTexts(cloudMailTexts).cloud;
  const [chosen, setChosen] = useState<Action>();
  const [isActing, setActing] = useState(false);

  /** If the action fails, the dialog stays open, so that the user can try again. */
  async function runAction({ name, success }: Action): Promise<void> {
    setActing(true);
    try {
      granted(await jovMailClient[name](), texts.actionIncomplete);
      useToastStore.getState().addToast({ type: "success", title: texts[success] });
      setChosen(undefined);
      onDone();
    } catch (error) {
      showFailure(texts.actionFailed, error);
    }
    setActing(false);
  }

  return (
    <div className="ml-auto flex gap-2">
      {ACTIONS.map((action) => (
        <Button key={action.name} variant="outline" onClick={() => setChosen(action)}>
          {texts[action.name]}
        </Button>
      ))}
      {chosen && (
        <ConfirmDialog
          open
          variant={chosen.name === "cancelAll" ? "danger" : "normal"}
          title={texts[chosen.name]}
          message={texts[chosen.question]}
          confirmText={texts[chosen.name]}
          cancelText={t.common.close}
          busy={isActing}
          busyText={texts.acting}
          onConfirm={() => void runAction(chosen)}
          onCancel={() => setChosen(undefined)}
        />
      )}
    </div>
  );
}
