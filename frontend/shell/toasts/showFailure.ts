import { isProxyTimeoutError, ProxyFetchError } from "../api/proxyFetch.ts";
import { getI18n } from "../i18n/language.ts";
import { useToastStore } from "./toastStore.ts";

/** Longer than for other toasts: an error's text says what to do, and takes longer to read. */
const READING_MS = 8000;

/** Tells the user that something he asked for has failed. The title names the action. */
export function showFailure(title: string, error: unknown): void {
  const message = failureText(error);
  useToastStore.getState().addToast({ type: "error", title, message, duration: READING_MS });
}

export function failureText(error: unknown): string {
  if (error instanceof ProxyFetchError) {
    const { serverSilent, serverUnreachable } = getI18n().runtime.api;
    if (isProxyTimeoutError(error)) return serverSilent;
    if (error.message.startsWith("fetch failed")) return serverUnreachable;
  }
  return error instanceof Error ? error.message : String(error);
}
