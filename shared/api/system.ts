import { type Done, type Nothing, route } from "./route.ts";

export const setPreventSleep = route<{ enabled: boolean }, { enabled: boolean; active: boolean }>(
  "POST",
  "/system/prevent-sleep",
);
/** An id that tells this computer from others and reveals nothing else about it. */
export const readMachineId = route<Nothing, { machineId: string }>("GET", "/system/machine-id");
/** The locale in which the computer writes numbers and dates, such as "de-DE". */
export const readRegion = route<Nothing, { locale: string }>("GET", "/system/region");
/** Sets the number that the program's icon shows. */
export const setNoticeCount = route<{ count: number }, Done>("POST", "/system/tray/notice-count");
export const readClipboardText = route<Nothing, { text: string }>("GET", "/system/clipboard-text");
/** Tells only the size of the screen. No picture is taken. */
export const captureScreen = route<
  Nothing,
  { base64: ""; width: number; height: number; unavailable?: boolean }
>("POST", "/computer/capture-screen");
