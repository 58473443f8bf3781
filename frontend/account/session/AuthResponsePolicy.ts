import { textOf } from "../../../shared/looseValues.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { authErrorTexts } from "../../shell/i18n/texts/authErrors.ts";
import type { AccountApiEnvelope } from "../accountClient.ts";

export type AuthCheckResult =
  | { valid: true }
  | {
      valid: false;
      /** Only "kicked" says that the sign-in has ended; the others say nothing about it. */
      reason: "kicked" | "server_error" | "network_error";
      message: string;
    };

/**
 * The service has no error code for an ended sign-in, only these wordings. The first pattern that matches decides which
 * of our texts the user sees.
 */
const endings = [
  [/鉴权失效|其[他它]设备.*登录/s, "kickedOtherDevice"],
  [/登录(状态)?已?失效|登录已?过期|token.*(失效|过期|无效)/is, "sessionInvalid"],
] as const;

export const AuthResponsePolicy = {
  evaluate({ Result, MessageText }: AccountApiEnvelope): AuthCheckResult {
    if (Result === true) return { valid: true };
    const texts = getTexts(authErrorTexts);
    const message = textOf(MessageText).trim();
    const ending = endings.find(([wording]) => wording.test(message));
    if (ending) return { valid: false, reason: "kicked", message: texts[ending[1]] };
    return { valid: false, reason: "server_error", message: message || texts.unknownAuthResponse };
  },
};
