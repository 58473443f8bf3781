import { getTexts } from "../../shell/i18n/language.ts";
import { advisorTexts } from "../../shell/i18n/texts/advisor.ts";
import { type AuthUser, isSignedInAs, setWebCode } from "../authStore.ts";
import {
  type AdvisorContact,
  bindEmployee,
  checkEmployeeBinding,
  getEmployeeContact,
} from "./advisorClient.ts";

export type AdvisorPhase =
  | { phase: "loading" }
  /** `isLocal`: the advisor was found by the invite code on this computer, not through an account. */
  | { phase: "contact"; contact: AdvisorContact; isLocal: boolean }
  /** The dialog asks for an advisor's invite code. "bind" links the account to him, "guest-input" only shows him. */
  | { phase: "bind" | "guest-input"; error?: string }
  | { phase: "error"; message: string };

/** What the dialog shows when it opens. `localCode` is the invite code on this computer, empty if there is none. */
export async function findAdvisor(user: AuthUser | null, localCode: string): Promise<AdvisorPhase> {
  if (!user) return localCode ? contactOf(localCode, true) : { phase: "guest-input" };
  const binding = await checkEmployeeBinding(user);
  if (!binding.success) {
    const known = user.webCode ? await contactOf(user.webCode) : undefined;
    return known?.phase === "contact" ? known : { phase: "error", message: binding.error };
  }
  if (binding.bound) {
    if (binding.webCode) return adopt(user, binding.webCode);
    return { phase: "error", message: getTexts(advisorTexts).advisorNotFound };
  }
  // The account is linked to no advisor. This code only finds one to show: the user decides himself whether to link the
  // account.
  const fallbackCode = user.webCode || localCode;
  const fallback = fallbackCode ? await adopt(user, fallbackCode) : undefined;
  return fallback?.phase === "contact" ? fallback : { phase: "bind" };
}

/** What the dialog shows after the user has typed a code. */
export async function submitCode(user: AuthUser | null, typed: string): Promise<AdvisorPhase> {
  const code = typed.trim();
  const phase = user ? "bind" : "guest-input";
  if (!code) return { phase, error: getTexts(advisorTexts).inviteCodeRequired };
  if (user) {
    const binding = await bindEmployee(user, code);
    return binding.success ? adopt(user, code) : { phase, error: binding.error };
  }
  const found = await contactOf(code);
  return found.phase === "error" ? { phase, error: found.message } : found;
}

export async function contactOf(code: string, isLocal = false): Promise<AdvisorPhase> {
  const found = await getEmployeeContact(code);
  return found.success
    ? { phase: "contact", contact: found.data, isLocal }
    : { phase: "error", message: found.error };
}

function adopt(user: AuthUser, code: string): Promise<AdvisorPhase> {
  if (code !== user.webCode && isSignedInAs(user)) setWebCode(code);
  return contactOf(code);
}
