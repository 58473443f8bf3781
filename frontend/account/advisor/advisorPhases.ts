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
  /** `isLocal`: found by this computer's invite code, not by an account. */
  | { phase: "contact"; contact: AdvisorContact; isLocal: boolean }
  /** Both ask for a code: "bind" links the account to it, "guest-input" only looks it up. */
  | { phase: "bind" | "guest-input"; error?: string }
  | { phase: "error"; message: string };

/** What the dialog shows when it opens. `localCode` is empty where this computer has none. */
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
  // This only shows the contact: binding is the user's own decision.
  const fallbackCode = user.webCode || localCode;
  const fallback = fallbackCode ? await adopt(user, fallbackCode) : undefined;
  return fallback?.phase === "contact" ? fallback : { phase: "bind" };
}

/** What follows a code that the user has typed. */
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
