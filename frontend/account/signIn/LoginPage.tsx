/*
 * Draws the sign-in form and passes what the user does to `useLoginForm`, which holds the fields
 * and talks to the service. By phone, the code button opens the slider puzzle, the solved puzzle's
 * token goes to `form.sendCode`, and the user then types the code and submits. With a password,
 * the form is submitted directly. `CodeField` and `PasswordField` build on `LoginField`, which
 * joins a label, an input and an optional button.
 */
import { Eye, EyeOff } from "lucide-react";
import { type ComponentProps, type ReactNode, useEffect, useId, useRef, useState } from "react";
import { getCurrentWindow } from "../../shell/desktopBridge/window.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { loginTexts } from "../../shell/i18n/texts/login.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { FieldLabel } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { SegmentedControl } from "../../shell/ui/SegmentedControl.tsx";
import { SlideCaptcha } from "./SlideCaptcha.tsx";
import { type LoginForm, useLoginForm } from "./useLoginForm.ts";

/**
 * The domestic edition gets no method switch: its form starts with the password and stays there.
 */
export function LoginPage() {
  const texts = useTexts(loginTexts);
  // The fields live here, above the parts that change with the method, so typed text survives a
  // switch. The verification code is the exception, because `switchTo` clears it.
  const form = useLoginForm();
  const element = useRef<HTMLFormElement>(null);
  useEffect(() => {
    // An input receives no keys while its window lacks the focus, so the window is asked for it
    // too. If that fails, the form still works after a click, so the error is dropped.
    getCurrentWindow()
      .focus()
      .catch(() => {});
    // The first input in the form is the phone number or the user name, depending on the method.
    // `preventScroll` keeps the dialog's content from jumping.
    element.current?.querySelector("input")?.focus({ preventScroll: true });
  }, []);
  // The puzzle's dialog stands beside the form element, not in it, so that its buttons do not
  // belong to the form.
  return (
    <>
      {!productEdition.isDomestic && (
        <SegmentedControl
          className="mt-5 flex *:flex-1"
          label={texts.method}
          value={form.loginMethod}
          onChange={form.switchTo}
          options={[
            { value: "phone", label: texts.phoneTab },
            { value: "password", label: texts.passwordTab },
          ]}
        />
      )}
      <form
        ref={element}
        className="mt-4 space-y-3"
        onSubmit={(event) => {
          // Without this the browser would send the form itself and load the page anew.
          event.preventDefault();
          void form.submit();
        }}
      >
        {/* Both sign-in methods share this input element. A saved password is read only after the form is shown, and
           switches the method; a new element would then lose the focus. */}
        <LoginField
          {...(form.loginMethod === "phone"
            ? { label: texts.phoneLabel, placeholder: texts.phonePlaceholder, type: "tel", value: form.phone }
            : { label: texts.usernameLabel, placeholder: texts.usernamePlaceholder, value: form.username })}
          onText={(text) => form.change(form.loginMethod === "phone" ? { phone: text } : { username: text })}
        />
        {form.loginMethod === "phone" ? <CodeField form={form} /> : <PasswordField form={form} />}
        <LoginField
          label={<OptionalLabel label={texts.inviteCodeLabel} />}
          placeholder={texts.inviteCodePlaceholder}
          className="read-only:bg-sunken read-only:text-muted"
          readOnly={form.inviteCodeLocked}
          value={form.inviteCode}
          onText={(inviteCode) => form.change({ inviteCode })}
        />
        <Button type="submit" className="mt-2 h-9 w-full text-body" disabled={form.loading}>
          {form.loading ? texts.submitting : texts.submit}
        </Button>
        {!productEdition.isDomestic && (
          <p className="min-h-9 text-balance text-center text-muted text-note">
            {form.loginMethod === "phone" && texts.autoRegisterHint}
          </p>
        )}
      </form>
      <Dialog
        open={form.showCaptcha}
        onClose={form.closeCaptcha}
        title={texts.captcha.title}
        description={texts.captcha.instruction}
        className="w-95"
      >
        <SlideCaptcha onVerified={(token) => void form.sendCode(token)} onClose={form.closeCaptcha} />
        <p className="mt-3 text-center text-muted text-note">{texts.captcha.smsHint}</p>
      </Dialog>
    </>
  );
}

/**
 * The countdown is both lock and label: above 0 the button is disabled and shows the seconds left,
 * at 0 it offers to send a code. A click does not send anything yet. `askForCode` checks the
 * number and opens the puzzle, and the message is requested once that is solved.
 */
function CodeField({ form }: { form: LoginForm }) {
  const texts = useTexts(loginTexts);
  const seconds = form.codeCountdown;
  return (
    <LoginField
      label={texts.codeLabel}
      placeholder={texts.codePlaceholder}
      inputMode="numeric"
      value={form.verificationCode}
      onText={(verificationCode) => form.change({ verificationCode })}
    >
      <Button
        variant="outline"
        className="ml-2 h-9 w-25 rounded-card tabular-nums"
        disabled={seconds > 0}
        onClick={form.askForCode}
      >
        {seconds > 0 ? format(texts.countdownSeconds, { seconds }) : texts.sendCode}
      </Button>
    </LoginField>
  );
}

function PasswordField({ form }: { form: LoginForm }) {
  const texts = useTexts(loginTexts);
  // Kept here rather than in the form: a switch to the phone method removes this field, so the
  // password is hidden again when the user comes back, though its text is still there.
  const [showPassword, setShowPassword] = useState(false);
  return (
    <LoginField
      label={texts.passwordLabel}
      placeholder={texts.passwordPlaceholder}
      type={showPassword ? "text" : "password"}
      className="pr-10"
      value={form.password}
      onText={(password) => form.change({ password })}
    >
      <Button
        variant="ghost"
        size="icon-xs"
        className="absolute top-1 right-1"
        aria-label={showPassword ? texts.hidePassword : texts.showPassword}
        onClick={() => setShowPassword(!showPassword)}
      >
        {showPassword ? <EyeOff size={15} /> : <Eye size={15} />}
      </Button>
    </LoginField>
  );
}

/**
 * Takes the properties of an input and passes them on, `className` included. `id`, `autoComplete`,
 * `spellCheck` and `onChange` are set after the spread, so a caller's values for them have no
 * effect; typed text is reported through `onText`.
 */
interface LoginFieldProps extends ComponentProps<"input"> {
  label: ReactNode;
  onText: (text: string) => void;
}

/** A labelled input. `children`, such as a button, stand beside it. */
function LoginField({ label, onText, children, ...properties }: LoginFieldProps) {
  // Ties the label to its input, so that a click on the label focuses the input. Several fields
  // stand in one form, and a fixed id would clash.
  const id = useId();
  return (
    <div>
      <FieldLabel htmlFor={id}>{label}</FieldLabel>
      <div className="relative flex">
        {/* `autoComplete="off"`: the browser would store names and codes typed here in files that are not encrypted. */}
        <Input
          {...properties}
          id={id}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => onText(event.target.value)}
        />
        {children}
      </div>
    </div>
  );
}

/**
 * Calls the language hook inside the markup. That is allowed because the call runs on every
 * render, without a condition.
 */
function OptionalLabel({ label }: { label: string }) {
  return (
    <>
      {label} <span className="font-normal text-muted">{useTexts(loginTexts).optional}</span>
    </>
  );
}
