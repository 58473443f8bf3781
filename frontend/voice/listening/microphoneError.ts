import { getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";

type ErrorKey = keyof (typeof compactPanelTexts)["zh-CN"]["errors"];

/** What the user is told, by the name of the browser's error. */
const refusals = new Map<string, ErrorKey>([
  ["NotAllowedError", "micPermissionDenied"],
  ["SecurityError", "micPermissionDenied"],
  ["NotFoundError", "micDeviceNotFound"],
  ["OverconstrainedError", "micDeviceNotFound"],
  ["NotReadableError", "micCannotOpen"],
]);

/** What the user is told when the microphone did not start, or has stopped. */
export function microphoneError(error: unknown, otherwise: ErrorKey = "micStartFailed"): string {
  const { errors } = getTexts(compactPanelTexts);
  const { name = "", message = "" } = Object(error) as Partial<Error>;
  const refusal = refusals.get(name);
  return refusal ? errors[refusal] : message || errors[otherwise];
}

export function listeningFailure(key: ErrorKey): Error {
  return new Error(getTexts(compactPanelTexts).errors[key]);
}
