import { createLogger } from "../../shell/logging/logger.ts";
import { reloadPage } from "../../shell/pageLifecycle.ts";
import { endSignIn } from "../authStore.ts";
import { clearSkillKeyOnLogout } from "../skillKey.ts";

const log = createLogger("Auth");

interface LogoutOptions {
  /** Why the service has ended the sign-in. */
  kickMessage?: string;
  skipReload?: boolean;
}

/** Ends the sign-in on this computer. The saved password stays, for the next one. */
export async function logout({ kickMessage, skipReload = false }: LogoutOptions = {}): Promise<void> {
  for (const outcome of await Promise.allSettled([endSignIn(kickMessage ?? null), clearSkillKeyOnLogout()])) {
    if (outcome.status === "rejected") log.warn("logout cleanup failed:", outcome.reason);
  }
  if (!skipReload) await reloadPage();
}
