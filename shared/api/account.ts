/** The secret with which skills and data services act for the signed-in account. The page keeps it up to date. */
export const SKILL_KEY_SECRET = "account:skill-key";

/** A document that shows the account service's slider puzzle, for a sandboxed frame. It needs no token. */
export const CAPTCHA_FRAME_PATH = "/account/captcha";

/** What the document with the slider puzzle posts to the page. */
export type CaptchaMessage =
  | { event: "ready" | "failed" | "closed" | "load-failed" | "unavailable" }
  | { event: "solved"; token: string }
  | { event: "resized"; height: number };
