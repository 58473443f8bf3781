import { type Done, type Nothing, route } from "./route.ts";

export const setPreventSleep = route<{ enabled: boolean }, { enabled: boolean; active: boolean }>(
  "POST",
  "/system/prevent-sleep",
);
/** Tells one computer from another; says nothing else about it. */
export const readMachineId = route<Nothing, { machineId: string }>("GET", "/system/machine-id");
/** Whose way of writing numbers and days the computer follows, such as "de-DE". */
export const readRegion = route<Nothing, { locale: string }>("GET", "/system/region");
/** The number that the program's icon carries. */
export const setNoticeCount = route<{ count: number }, Done>("POST", "/system/tray/notice-count");
export const readClipboardText = route<Nothing, { text: string }>("GET", "/system/clipboard-text");
/** The size of the screen; no picture is taken. */
export const captureScreen = route<
  Nothing,
  { base64: ""; width: number; height: number; unavailable?: boolean }
>("POST", "/computer/capture-screen");
