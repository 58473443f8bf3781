import { useId } from "react";
import { useI18n } from "../../../shell/i18n/language.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { Dialog } from "../../../shell/ui/Dialog.tsx";
import { SUBSCRIPTION_OPTION } from "../../providers/providerOptions.ts";
import { saveNewProvider } from "../../providers/saveNewProvider.ts";
import { NewProviderForm } from "./NewProviderForm.tsx";
import { ProviderPicker } from "./ProviderPicker.tsx";
import { useProviderDraft } from "./useProviderDraft.ts";
import { useSubscriptionSignIn } from "./useSubscriptionSignIn.ts";

interface AddProviderModalProps {
  open: boolean;
  onClose: () => void;
}

export function AddProviderModal({ open, onClose }: AddProviderModalProps) {
  const { t } = useI18n();
  const formId = useId();
  const controls = useProviderDraft();
  const { option, draft } = controls;
  const isSubscription = option?.id === SUBSCRIPTION_OPTION;
  const signIn = useSubscriptionSignIn(open && isSubscription);

  const close = () => {
    controls.reset();
    onClose();
  };
  const save = () => {
    if (!option) return;
    saveNewProvider(option, draft);
    close();
  };
  const canSave =
    draft.name.trim() !== "" &&
    draft.selectedModels.length > 0 &&
    (!isSubscription || signIn.isAuthenticated);
  // Known providers can only be tested with a key. A server that the user has entered himself may not need one.
  const canTest = draft.baseUrl.trim() !== "" && (!option?.catalog || draft.apiKey.trim() !== "");
  return (
    <Dialog
      open={open}
      onClose={close}
      title={t.settings.addProvider.title}
      className="w-150"
      footer={
        option && (
          <>
            {!isSubscription && (
              <Button
                variant="outline"
                className="mr-auto"
                disabled={draft.isTesting || !canTest}
                onClick={controls.test}
              >
                {draft.isTesting ? t.settings.validating : t.settings.providerCard.test}
              </Button>
            )}
            <Button variant="ghost" onClick={close}>
              {t.common.cancel}
            </Button>
            <Button type="submit" form={formId} disabled={!canSave}>
              {t.common.save}
            </Button>
          </>
        )
      }
    >
      {option ? (
        <>
          {/* This form is empty; the inputs refer to it by their `form` attribute. They cannot be inside it, because
             the field for adding a model is a form too, and forms cannot be nested. */}
          <form
            id={formId}
            onSubmit={(event) => {
              event.preventDefault();
              save();
            }}
          />
          <NewProviderForm
            formId={formId}
            option={option}
            controls={controls}
            signIn={isSubscription ? signIn : undefined}
          />
        </>
      ) : (
        <ProviderPicker onChoose={controls.choose} />
      )}
    </Dialog>
  );
}
