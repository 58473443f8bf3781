/*
 * Presents the reason for an ended sign-in and offers to sign in again. The text comes in as a
 * prop, while cancelling and closing both act on the auth store, so the dialog holds no state of
 * its own. A press outside does not close it, which keeps the notice from vanishing by accident.
 */
import { TriangleAlert } from "lucide-react";
import { Dialog } from "radix-ui";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { accountMenuTexts } from "../../shell/i18n/texts/accountMenu.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import { openLogin } from "../accountDialogs.ts";
import { useAuthStore } from "../authStore.ts";

/**
 * The dialog is rendered with a fixed open, so clearing the message in the store is the whole of
 * closing it. It needs no component state and can live outside the component.
 */
const dismiss = () => useAuthStore.setState({ kickMessage: null });

/** Asks the user to sign in again. He can always cancel: everything but the cloud services works without an account. */
export default function SessionExpiredDialog({ message }: { message: string }) {
  const { t } = useI18n();
  // The default text from here stands in when the message is empty.
  const texts = useTexts(accountMenuTexts).sessionExpired;
  return (
    <DialogFrame
      open
      onClose={dismiss}
      isDescribed
      staysOnOutsidePress
      className="relative w-95 p-5"
      scrimClassName="z-(--tavo-layer-confirmation) backdrop-blur-xs"
    >
      <span className="grid size-10 place-items-center rounded-full bg-warning-soft text-warning">
        <TriangleAlert size={20} />
      </span>
      <Dialog.Title className="mt-3 font-semibold text-h3">{texts.title}</Dialog.Title>
      <Dialog.Description className="mt-1.5 text-list text-secondary">
        {message || texts.defaultMessage}
      </Dialog.Description>
      <div className="mt-5 flex justify-end gap-2">
        <Button variant="ghost" onClick={dismiss}>
          {t.common.cancel}
        </Button>
        <Button autoFocus onClick={openLogin}>
          {texts.reLogin}
        </Button>
      </div>
      <DialogCloseButton className="absolute top-3 right-3" />
    </DialogFrame>
  );
}
