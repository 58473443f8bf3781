import { useToastStore } from "./toastStore.ts";

/** Tells that something the user asked for did not work; the title names the action. */
export function showFailure(title: string, error: unknown): void {
  const message = error instanceof Error ? error.message : String(error);
  useToastStore.getState().addToast({ type: "error", title, message });
}
