/*
 * Probes the host shortly after the start and, if it stays silent, asks the desktop bridge to
 * repair the firewall and probes again. The result reaches the user as a toast: a brief one on
 * recovery, a lasting one otherwise. If an early probe succeeds, nothing is shown.
 */
import { health } from "../../../shared/api/health.ts";
import { getApiBase } from "../api/localApi.ts";
import { format, getI18n, getLocale, languageOf } from "../i18n/language.ts";
import { useToastStore } from "../toasts/toastStore.ts";

export function delay(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

function backendHealthUrl(): string {
  return getApiBase() + health.path;
}

/**
 * A refused connection, a time-out and an error status such as 503 all count as unreachable; it
 * never rejects.
 */
async function canReachBackendHealth(timeoutMs = 3000): Promise<boolean> {
  try {
    // An answer from the browser's cache would say nothing about the host's present state.
    const answer = await fetch(backendHealthUrl(), {
      cache: "no-store",
      signal: AbortSignal.timeout(timeoutMs),
    });
    return answer.ok;
  } catch {
    return false;
  }
}

/** Checks whether the host answers. If not, a firewall may block it, and the system's firewall rules are repaired. */
export async function checkBackendHealthAndRepair(): Promise<void> {
  // Each wait comes before its probe. If both probes use up their 3 seconds, the repair starts
  // after 1000 + 3000 + 1500 + 3000 = 8500 ms.
  for (const wait of [1000, 1500]) {
    await delay(wait);
    if (await canReachBackendHealth()) return;
  }
  const texts = getI18n().runtime.backend;
  const repairFirewall = window.__TAVOAGENT_BACKEND__?.repairFirewall;
  if (!repairFirewall) {
    notifyBackendStillBlocked(texts.repairUnavailable);
    return;
  }
  // A rejected call becomes an ordinary failed result, so the last probe still takes place and the
  // user still gets a toast.
  const repair = await repairFirewall().catch((error: Error) => ({
    ok: false,
    message: error.message,
    error: undefined,
  }));
  // The host's message is Chinese, and the system's error is in the system's language. Only what is in the user's
  // language is shown.
  const [message, error] = [repair.message, repair.error].map((text = "") =>
    languageOf(text) === getLocale() ? text : "",
  );
  await delay(1500);
  // This probe decides between success and warning, not `repair.ok`: the host may have become
  // reachable although the repair reported a failure.
  if (await canReachBackendHealth(5000)) {
    useToastStore.getState().addToast({
      type: "success",
      title: texts.recoveredTitle,
      message: (repair.ok && message) || texts.recoveredDefault,
      duration: 5000,
    });
    return;
  }
  notifyBackendStillBlocked(message || error);
}

/**
 * An empty or absent `message` selects the default advice. Outside Windows, neither is used.
 */
function notifyBackendStillBlocked(message?: string): void {
  const texts = getI18n().runtime.backend;
  const openFirewallSettings = window.__TAVOAGENT_BACKEND__?.openFirewallSettings;
  const advice = message ? format(texts.blockedWithMessage, { message }) : texts.blockedDefault;
  useToastStore.getState().addToast({
    type: "warning",
    title: texts.connectionErrorTitle,
    message: navigator.platform.startsWith("Win") ? advice : texts.blockedElsewhere,
    duration: 0,
    ...(openFirewallSettings && {
      actions: [{ label: texts.openSecuritySettings, onClick: () => void openFirewallSettings() }],
    }),
  });
}
