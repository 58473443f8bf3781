/*
 * Holds what the user types into the sign-in form and carries out its steps. When the form
 * appears, a saved password and a stored invite code are filled in. The phone method then runs
 * through `askForCode`, `sendCode` and `submit`, the password method through `submit` alone. The
 * helpers return the text of a problem or undefined, so bad input and a refused sign-in end in the
 * same toast. Success is not reported here; it shows in the auth store.
 */
import { useEffect, useRef, useState } from "react";
import { getTexts } from "../../shell/i18n/language.ts";
import { authErrorTexts } from "../../shell/i18n/texts/authErrors.ts";
import { loginTexts } from "../../shell/i18n/texts/login.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { productEdition } from "../../shell/productEdition.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { getInviteCode } from "../inviteCode.ts";
import { getMachineCode } from "./machineCode.ts";
import { passwordLoginCredentialRepository } from "./PasswordLoginCredentialRepository.ts";
import { login, loginByPhone, sendPhoneCode } from "./signIn.ts";

const log = createLogger("Login");

const CODE_WAIT_SECONDS = 180;

export type LoginMethod = "phone" | "password";

interface LoginFields {
  loginMethod: LoginMethod;
  phone: string;
  verificationCode: string;
  username: string;
  password: string;
  inviteCode: string;
  /** Set when the invite code was found on this computer. The user cannot change it then. */
  inviteCodeLocked: boolean;
}

/** State and actions of the sign-in form. A failure is shown as a toast, and what the user has typed stays. */
export function useLoginForm() {
  const [fields, setFields] = useState<LoginFields>({
    loginMethod: productEdition.isDomestic ? "password" : "phone",
    phone: "",
    verificationCode: "",
    username: "",
    password: "",
    inviteCode: "",
    inviteCodeLocked: false,
  });
  const [loading, setLoading] = useState(false);
  const [showCaptcha, setShowCaptcha] = useState(false);
  const [codeCountdown, setCodeCountdown] = useCountdown();
  // A ref, because the callback of `load` was created on the first render and would see an old
  // value of a state.
  const passwordFieldsTouched = useRef(false);

  const change = (patch: Partial<LoginFields>) => {
    // Once the user has edited either field, a saved password that arrives late must not overwrite
    // it. Typing a phone number does not count.
    if ("username" in patch || "password" in patch) passwordFieldsTouched.current = true;
    setFields((current) => ({ ...current, ...patch }));
  };

  useEffect(() => {
    // Unlike `change`, this does not mark the fields as touched. It patches the current state, so
    // the password and the invite code can arrive in either order without undoing each other.
    const fill = (patch: Partial<LoginFields>) => setFields((current) => ({ ...current, ...patch }));
    passwordLoginCredentialRepository.load().then(
      (saved) => saved && !passwordFieldsTouched.current && fill({ ...saved, loginMethod: "password" }),
      (error) => log.warn("读取已保存登录凭据失败:", error),
    );
    // The result is not needed yet: `getMachineCode` keeps its promise, so `signIn` later gets the
    // one already on its way.
    void getMachineCode();
    void getInviteCode().then((inviteCode) => inviteCode && fill({ inviteCode, inviteCodeLocked: true }));
  }, []);

  return {
    ...fields,
    loading,
    showCaptcha,
    codeCountdown,
    change,

    switchTo(loginMethod: LoginMethod) {
      change({ loginMethod, verificationCode: "" });
      // Coming back to the phone method, the user can ask for a code at once.
      setCodeCountdown(0);
    },

    askForCode() {
      // Checked first, so that nobody solves a puzzle for a number that cannot be used.
      const problem = phoneProblem(fields.phone);
      if (problem) showError(problem);
      else setShowCaptcha(true);
    },

    closeCaptcha: () => setShowCaptcha(false),

    async sendCode(captchaToken: string) {
      setShowCaptcha(false);
      change({ verificationCode: "" });
      // Starts before the request, which keeps the button locked while it is on its way. A refusal
      // sets the wait back to 0, so that the user can try again.
      setCodeCountdown(CODE_WAIT_SECONDS);
      const result = await sendPhoneCode(fields.phone.trim(), captchaToken);
      if (result.success) return;
      showError(result.error);
      setCodeCountdown(0);
    },

    async submit() {
      setLoading(true);
      // The service is asked only when the input has no problem. An exception becomes the network
      // text, so the line that ends `loading` is still reached.
      const problem =
        inputProblem(fields) ?? (await signIn(fields).catch(() => getTexts(authErrorTexts).network));
      if (problem) showError(problem);
      setLoading(false);
    },
  };
}

export type LoginForm = ReturnType<typeof useLoginForm>;

/** Counts whole seconds down to 0. It reads the clock, because the timers of a hidden window run late. */
function useCountdown() {
  // `end` is the clock time in milliseconds at which the wait is over; `seconds` is worked out
  // from it.
  const [{ end, seconds }, setState] = useState({ end: 0, seconds: 0 });
  const isRunning = seconds > 0;
  useEffect(() => {
    if (!isRunning) return;
    // With `end` 180,000 ms ahead, a tick after 61,200 ms gives 118.8, shown as 119, however many
    // ticks were missed. A tick after the end gives 0, which makes `isRunning` false and stops the
    // timer.
    const timer = setInterval(
      () => setState({ end, seconds: Math.max(0, Math.round((end - Date.now()) / 1000)) }),
      1000,
    );
    return () => clearInterval(timer);
  }, [end, isRunning]);
  // Starting from 0 stops a running countdown.
  return [seconds, (from: number) => setState({ end: Date.now() + from * 1000, seconds: from })] as const;
}

function phoneProblem(typed: string): string | undefined {
  const { phoneRequired, phoneInvalid } = getTexts(loginTexts);
  const phone = typed.trim();
  if (!phone) return phoneRequired;
  // A 1 and ten more digits: 12345678901 passes, while 1234567890, a country prefix or spaces
  // between the digits do not.
  return /^1\d{10}$/.test(phone) ? undefined : phoneInvalid;
}

function inputProblem({
  loginMethod,
  phone,
  verificationCode,
  username,
  password,
}: LoginFields): string | undefined {
  const { codeRequired, usernameRequired, passwordRequired } = getTexts(loginTexts);
  if (loginMethod === "phone")
    return phoneProblem(phone) ?? (verificationCode.trim() ? undefined : codeRequired);
  if (!username.trim()) return usernameRequired;
  // Not trimmed, since spaces may belong to a password.
  return password ? undefined : passwordRequired;
}

/** Returns undefined on success, otherwise the reason for the user. */
async function signIn(fields: LoginFields): Promise<string | undefined> {
  // Empty codes become undefined, so that they count as absent. `getMachineCode` gives an empty
  // text when the host fails, so this cannot stop a sign-in.
  const origin = {
    webCode: fields.inviteCode.trim() || undefined,
    machineCode: (await getMachineCode()) || undefined,
  };
  const result =
    fields.loginMethod === "phone"
      ? await loginByPhone(fields.phone.trim(), fields.verificationCode.trim(), origin)
      : await login(fields.username.trim(), fields.password, origin);
  return result.success ? undefined : result.error;
}

function showError(message: string): void {
  // Reads the store through `getState`, because this runs in event handlers, where hooks cannot be
  // called.
  useToastStore
    .getState()
    .addToast({ type: "error", title: getTexts(loginTexts).toastTitle, message, duration: 3600 });
}
