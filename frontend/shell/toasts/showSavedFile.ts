import { getI18n } from "../i18n/language.ts";
import { useToastStore } from "./toastStore.ts";

/** Tells the user where the file has been saved. */
export function showSavedFile(path: string): void {
  const title = getI18n().common.fileSaved;
  useToastStore.getState().addToast({ type: "success", title, message: path, duration: 4000 });
}
