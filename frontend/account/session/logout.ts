import { createLogger } from "../../shell/logging/logger.ts";
import { reloadPage } from "../../shell/pageLifecycle.ts";
import { endSignIn } from "../authStore.ts";
import { clearSkillKeyOnLogout } from "../skillKey.ts";

const log = createLogger("Auth");

interface LogoutOptions {
  /** The service's reason, when it was the service that ended the sign-in. */
  kickMessage?: string;
  skipReload?: boolean;
}

/** Ends the sign-in on this computer. The saved password stays, so that the sign-in dialog can offer it next time. */
export async function logout({ kickMessage, skipReload = false }: LogoutOptions = {}): Promise<void> {
  for (const outcome of await Promise.allSettled([endSignIn(kickMessage ?? null), clearSkillKeyOnLogout()])) {
    if (outcome.status === "rejected") log.warn("logout cleanup failed:", outcome.reason);
  }
  if (!skipReload) await reloadPage();
}
