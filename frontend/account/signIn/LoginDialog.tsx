/*
 * Puts the sign-in form beside the brand panel, or a way to the model settings when there is no
 * account service. The form does not report success to this dialog. Instead, the dialog watches
 * the auth store and calls `onLoginSuccess` when a new user appears, whichever method was used.
 * Closing the dialog goes through `cancelLogin`.
 */
import { ArrowRight } from "lucide-react";
import { Dialog } from "radix-ui";
import { useEffect } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { loginTexts } from "../../shell/i18n/texts/login.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import { hasAccountService } from "../accountClient.ts";
import { cancelLogin, onLoginSuccess } from "../accountDialogs.ts";
import { useAuthStore } from "../authStore.ts";
import { BrandPanel } from "./BrandPanel.tsx";
import { LoginPage } from "./LoginPage.tsx";

export default function LoginDialog() {
  const texts = useTexts(loginTexts);
  // Watches `user`, not `isLoggedIn`: a user whose sign-in has expired signs in again without signing out, and
  // `isLoggedIn` stays true.
  useEffect(
    () =>
      useAuthStore.subscribe(({ user }, before) => {
        // Compares objects, not accounts: a new user object for the same account counts as a
        // sign-in, while a sign-out or a change elsewhere in the store does not.
        if (user && user !== before.user) onLoginSuccess();
      }),
    [],
  );
  const [title, subtitle] = productEdition.isDomestic
    ? [texts.titleDomestic, texts.subtitleDomestic]
    : [texts.titleWelcome, texts.subtitleWelcome];
  const hasService = hasAccountService();
  // `open` is fixed, so the dialog goes away when its owner stops rendering it, not through state
  // kept here.
  return (
    <DialogFrame
      open
      onClose={cancelLogin}
      isDescribed
      staysOnOutsidePress
      className="relative w-190 flex-row overflow-hidden max-[720px]:w-105"
    >
      <BrandPanel />
      <div className="overlay-scroll grid min-h-120 min-w-0 flex-1 px-10 py-8">
        <div className="my-auto">
          <Dialog.Title className="font-semibold text-h1">{title}</Dialog.Title>
          <Dialog.Description className="mt-1 text-list text-muted">
            {hasService ? subtitle : texts.noService}
          </Dialog.Description>
          {hasService ? (
            <LoginPage />
          ) : (
            <Button className="mt-5" onClick={showModelSettings}>
              {texts.openModelSettings}
              <ArrowRight size={14} />
            </Button>
          )}
        </div>
      </div>
      <DialogCloseButton className="absolute top-3 right-3" />
    </DialogFrame>
  );
}

function showModelSettings(): void {
  // Leaves the sign-in the same way as the close button does before the settings are opened.
  cancelLogin();
  useSettingsStore.getState().openSystemSettings("ai-services");
}
