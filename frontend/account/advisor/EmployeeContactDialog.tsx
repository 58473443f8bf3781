/*
 * Shows a dialog that moves through the phases of `AdvisorPhase`: it loads, then shows a contact
 * card, a form for an invite code, or an error with ways to retry. On mount it waits for the saved
 * sign-in and the local invite code, then lets `findAdvisor` choose the first phase. Later phases
 * come from the retry buttons or from the code form, which hands its outcome back to the dialog's
 * state. Guests without an advisor also see the build's default one, which is loaded separately.
 */
import { CircleAlert } from "lucide-react";
import { Dialog } from "radix-ui";
import { useEffect, useState } from "react";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { advisorTexts } from "../../shell/i18n/texts/advisor.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { closeAdvisor } from "../accountDialogs.ts";
import { signInRestored, useAuthStore } from "../authStore.ts";
import { getInviteCode } from "../inviteCode.ts";
import { Waiting } from "../Waiting.tsx";
import { AdvisorCard } from "./AdvisorCard.tsx";
import { type AdvisorPhase, contactOf, findAdvisor, submitCode } from "./advisorPhases.ts";

/**
 * The declared type matters: it lets `useState(LOADING)` hold the other phases too.
 */
const LOADING: AdvisorPhase = { phase: "loading" };

/** Shows the user's advisor, an employee of the maker. It is mounted anew for each account. */
export default function EmployeeContactDialog() {
  const { t } = useI18n();
  const texts = useTexts(advisorTexts);
  const [state, setState] = useState(LOADING);
  // Empty until the effect below has run, and also if this computer has no code. The buttons that
  // offer the local code are hidden while it is empty.
  const [localInviteCode, setLocalInviteCode] = useState("");
  const isSignedIn = useAuthStore((state) => state.isLoggedIn);
  useEffect(() => {
    // Until `signInRestored` settles, the store holds no user, and `findAdvisor` would treat a
    // signed-in user as a guest.
    void Promise.all([getInviteCode(), signInRestored()]).then(async ([code]) => {
      setLocalInviteCode(code);
      // The user is read from the store after the wait. A value taken from the first render would
      // date from before the sign-in was restored.
      setState(await findAdvisor(useAuthStore.getState().user, code));
    });
  }, []);
  // `next` is already running when it is passed in. Switching to the loading phase first removes
  // the old error and its buttons, so a second retry can't be started from them meanwhile.
  const show = async (next: Promise<AdvisorPhase>) => {
    setState(LOADING);
    setState(await next);
  };
  // A guest can also type a code after an error. Otherwise, if the code on this computer belongs to an advisor who has
  // left, the guest could reach nobody.
  const asksForCode =
    state.phase === "bind" || state.phase === "guest-input" || (state.phase === "error" && !isSignedIn);
  return (
    <DialogFrame open onClose={closeAdvisor} className="relative max-h-[90vh] w-100">
      <Dialog.Title className="px-12 pt-4 pb-3 text-center font-semibold text-h3 leading-7">
        {state.phase === "bind" ? texts.bindTitle : texts.advisorTitle}
      </Dialog.Title>
      <DialogCloseButton className="absolute top-4 right-3.5" />
      <div className="overlay-scroll min-h-0 px-5 pb-5">
        {state.phase === "loading" && <Waiting text={texts.fetching} className="h-40" />}
        {state.phase === "contact" && <AdvisorCard contact={state.contact} />}
        {state.phase === "guest-input" && <DefaultAdvisor />}
        {state.phase === "error" && (
          <div className="flex flex-col items-center gap-4 pt-6 pb-3">
            <Problem text={state.message} />
            <div className="flex gap-2">
              <Button
                variant="outline"
                onClick={() => void show(findAdvisor(useAuthStore.getState().user, localInviteCode))}
              >
                {t.common.retry}
              </Button>
              {localInviteCode && (
                <Button onClick={() => void show(contactOf(localInviteCode, true))}>
                  {texts.retryWithLocalCode}
                </Button>
              )}
            </div>
          </div>
        )}
        {asksForCode && (
          <CodeForm
            binds={state.phase === "bind"}
            error={"error" in state ? state.error : undefined}
            localCode={localInviteCode}
            onOutcome={setState}
          />
        )}
      </div>
    </DialogFrame>
  );
}

/**
 * The advisor whom `defaultAdvisor` in `build.json` names, for guests without one of their own. Draws nothing if the
 * build names none.
 */
function DefaultAdvisor() {
  const texts = useTexts(advisorTexts);
  const code = window.__TAVOAGENT_CONFIG__?.defaultAdvisor;
  // Kept apart from the dialog's own state, so that a failed lookup shows its error here while the
  // dialog stays in "guest-input" and keeps its code form.
  const [state, setState] = useState(LOADING);
  useEffect(() => {
    // `contactOf` reports an unsuccessful lookup as an "error" phase, so both outcomes can go
    // straight into the state.
    if (code) void contactOf(code).then(setState);
  }, [code]);
  if (!code) return null;
  return (
    <div className="mb-4">
      {state.phase === "loading" && <Waiting text={texts.fetching} className="h-40" />}
      {state.phase === "contact" && <AdvisorCard contact={state.contact} />}
      {state.phase === "error" && <Problem text={state.message} />}
    </div>
  );
}

/**
 * The form keeps just the typed text and its busy flag. The phase and the error belong to the
 * dialog.
 */
interface CodeFormProps {
  /** Whether submitting an invite code links the account to its advisor. Otherwise it only looks the advisor up. */
  binds: boolean;
  /**
   * Why the last submission was refused. `submitCode` then returns a phase that still asks for a
   * code, so the form stays mounted and the typed text is kept.
   */
  error: string | undefined;
  /**
   * Offered as a button that fills the field. It is not submitted until the user does so.
   */
  localCode: string;
  onOutcome: (phase: AdvisorPhase) => void;
}

function CodeForm({ binds, error, localCode, onOutcome }: CodeFormProps) {
  const texts = useTexts(advisorTexts);
  const [code, setCode] = useState("");
  // While set, it disables the submit button, changes its text and hides the previous error.
  const [isBusy, setBusy] = useState(false);
  const submit = async () => {
    setBusy(true);
    // The user is read at the moment of submitting, and he decides whether `submitCode` binds or
    // just looks up. A blank code comes back as an error without any request. The outcome may be a
    // phase without a form, which unmounts this component.
    onOutcome(await submitCode(useAuthStore.getState().user, code));
    setBusy(false);
  };
  const [action, busyText] = binds ? [texts.bind, texts.binding] : [texts.lookUp, texts.fetching];
  return (
    <form
      className="space-y-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void submit();
      }}
    >
      <p className="text-list text-secondary">{binds ? texts.bindHint : texts.guestHint}</p>
      <div className="flex gap-2">
        <Input
          autoFocus
          autoComplete="off"
          aria-label={texts.inviteCodePlaceholder}
          placeholder={texts.inviteCodePlaceholder}
          value={code}
          onChange={(event) => setCode(event.target.value)}
        />
        <Button type="submit" className="h-9" disabled={isBusy}>
          {isBusy ? busyText : action}
        </Button>
      </div>
      {error && !isBusy && <Problem text={error} />}
      {localCode && (
        <Button variant="ghost" size="sm" className="-ml-2.5 text-accent" onClick={() => setCode(localCode)}>
          {texts.fillLocalCode}
        </Button>
      )}
    </form>
  );
}

/**
 * `role="alert"` makes screen readers announce the text as soon as it appears.
 */
function Problem({ text }: { text: string }) {
  return (
    <p role="alert" className="flex items-start gap-1.5 text-danger text-list">
      <CircleAlert size={15} className="mt-0.5 shrink-0" />
      {text}
    </p>
  );
}
