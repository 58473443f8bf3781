import { Failure } from "../../../shared/failures/Failure.ts";

/** The account that a ChatGPT access token belongs to, as the token itself says. */
export function chatGptAccountId(accessToken: string): string {
  try {
    const payload = accessToken.split(".")[1]?.replaceAll("-", "+").replaceAll("_", "/") ?? "";
    const id = JSON.parse(atob(payload))["https://api.openai.com/auth"].chatgpt_account_id;
    if (typeof id === "string" && id) return id;
  } catch {
    // A token that cannot be read counts as a missing sign-in.
  }
  throw new Failure("models.signInNeeded");
}
