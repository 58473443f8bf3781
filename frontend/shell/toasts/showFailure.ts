import { useToastStore } from "./toastStore.ts";

/** Tells that something the user asked for did not work; the title names the action. */
export function showFailure(title: string, error: unknown): void {
  useToastStore.getState().addToast({ type: "error", title, message: failureText(error) });
}

export function failureText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
