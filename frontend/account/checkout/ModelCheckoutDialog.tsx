/*
 * Shows the payment page in an iframe and closes once the account is seen to have gained
 * something. `useCheckoutWatch` supplies the state of that watch, which drives the status line and
 * decides when the frame may appear. `PaymentFrame` handles the page itself: it covers it until it
 * has loaded, tells it the account, and listens for its request to close. Such a request just
 * closes the dialog; the parent learns of a payment from the watch alone.
 */
import { RefreshCw } from "lucide-react";
import { Dialog } from "radix-ui";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { isRecord } from "../../../shared/isRecord.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { hostedServiceTexts } from "../../shell/i18n/texts/hostedService.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import type { AuthUser } from "../authStore.ts";
import { Waiting } from "../Waiting.tsx";
import type { ModelAccountUpdate } from "./ModelAccountUpdateMonitor.ts";
import { buildModelPaymentUrl, paymentOrigin } from "./paymentPage.ts";
import { useCheckoutWatch } from "./useCheckoutWatch.ts";

/**
 * After 12 seconds without a load event, the cover changes its text and offers to reload.
 */
const SLOW_LOAD_MS = 12_000;

interface ModelCheckoutDialogProps {
  user: AuthUser;
  /** The code of the sales representative who gets the sale. */
  webCode: string;
  onClose: () => void;
  onAccountUpdated: (update: ModelAccountUpdate) => void;
}

/**
 * Shows the page on which the user pays for the hosted models. It waits until the account's state is known, because
 * only a change of that state tells that he has paid.
 */
export function ModelCheckoutDialog({ user, webCode, onClose, onAccountUpdated }: ModelCheckoutDialogProps) {
  const texts = useTexts(hostedServiceTexts);
  // Serves as the frame's `key` and as part of its address. A new value therefore mounts a new
  // `PaymentFrame`, which also resets its loaded and slow flags and restarts its timer.
  const [nonce, setNonce] = useState(Date.now);
  // An `error` changes the status line but doesn't remove a frame that is already shown, since
  // that depends on `isReady` alone. Before that, the error asks the user to refresh.
  const { isReady, error, foundNothing, checkNow } = useCheckoutWatch(user, (update) => {
    // The parent is told of the gain before it is asked to close the dialog.
    onAccountUpdated(update);
    onClose();
  });
  const readyText = foundNothing ? texts.accountNotUpdated : texts.autoSyncAfterPayment;
  // The same trimmed name goes into the address and into the message to the page, so the two can't
  // differ.
  const account = user.loginName.trim();
  return (
    <DialogFrame open onClose={onClose} isDescribed className="h-160 w-220 overflow-hidden">
      <header className="flex items-center gap-2 border-border border-b py-3 pr-3.5 pl-5">
        <div className="min-w-0 flex-1">
          <Dialog.Title className="font-semibold text-h3">{texts.checkoutTitle}</Dialog.Title>
          <Dialog.Description
            aria-live="polite"
            className={classNames(
              "flex items-center gap-1.5 text-note",
              error ? "text-warning" : "text-muted",
            )}
          >
            <span
              className={classNames(
                "size-1.5 shrink-0 animate-pulse rounded-full",
                error ? "bg-warning" : "bg-accent",
              )}
            />
            {error || (isReady ? readyText : texts.checkingAccount)}
          </Dialog.Description>
        </div>
        <Button
          variant="ghost"
          size="sm"
          title={texts.refreshAccountStatus}
          aria-label={texts.refreshAccountStatus}
          onClick={checkNow}
        >
          <RefreshCw size={13} />
          {texts.refresh}
        </Button>
        <DialogCloseButton />
      </header>
      {isReady ? (
        <PaymentFrame
          key={nonce}
          address={buildModelPaymentUrl(account, webCode, nonce)}
          account={account}
          onClose={onClose}
          onReload={() => setNonce(Date.now())}
        />
      ) : (
        <Waiting className="flex-1" text={error ? texts.refreshToContinue : texts.preparingPayment} />
      )}
    </DialogFrame>
  );
}

interface PaymentFrameProps {
  address: string | undefined;
  account: string;
  onClose: () => void;
  onReload: () => void;
}

function PaymentFrame({ address, account, onClose, onReload }: PaymentFrameProps) {
  const texts = useTexts(hostedServiceTexts);
  // Needed twice: to recognise messages that come from this frame, and to send it one.
  const frame = useRef<HTMLIFrameElement>(null);
  const [isLoaded, setLoaded] = useState(false);
  const [isSlow, setSlow] = useState(false);
  // The listener is registered once, at mount. `useEffectEvent` still lets it call the `onClose`
  // of the latest render.
  const onMessage = useEffectEvent(({ origin, source, data }: MessageEvent) => {
    // Any window can post messages here. The origin alone would also admit another window showing
    // the same site, so the sender must be this very frame.
    const isFromPage = origin === paymentOrigin() && source === frame.current?.contentWindow;
    // Message data can have any shape, so it is checked to be a record before `type` is read.
    if (isFromPage && isRecord(data) && data.type === "payment-close") onClose();
  });
  useEffect(() => {
    // This doesn't abort the loading. If the page arrives later, its load event still removes the
    // cover.
    const timer = setTimeout(() => setSlow(true), SLOW_LOAD_MS);
    window.addEventListener("message", onMessage);
    // Without this cleanup, each reload would leave the listener of the replaced frame behind.
    return () => {
      clearTimeout(timer);
      window.removeEventListener("message", onMessage);
    };
  }, []);
  // Runs at each load event of the frame, so a page that navigates within it is told the account
  // again.
  const greet = () => {
    setLoaded(true);
    // The browser delivers the message only if the frame's page has the given origin, so the
    // account name doesn't reach a different site. The fallback "/" stands for this window's own
    // origin.
    frame.current?.contentWindow?.postMessage({ type: "payment-init", account }, paymentOrigin() ?? "/");
  };
  return (
    <div className="relative min-h-0 flex-1">
      <iframe
        ref={frame}
        title={texts.iframeTitle}
        src={address}
        // The payment page needs its own origin to work. Without `allow-top-navigation` it cannot navigate the window.
        sandbox="allow-scripts allow-same-origin allow-forms allow-modals allow-popups"
        className="size-full bg-[#fff] scheme-light"
        onLoad={greet}
      />
      {!isLoaded && (
        <Waiting className="absolute inset-0 bg-card" text={isSlow ? texts.slowLoad : texts.loadingPayment}>
          {isSlow && (
            <Button variant="outline" onClick={onReload}>
              {texts.reloadPage}
            </Button>
          )}
        </Waiting>
      )}
    </div>
  );
}
