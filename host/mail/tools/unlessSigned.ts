import { JsonMailPreferencesRepository } from "../signature/JsonMailPreferencesRepository.ts";

/**
 * If the user has no signature, tells the agent to sign the mail itself, or a customer would get an unsigned one. The
 * file is read directly, so that the mail service isn't started for a user without a mailbox.
 */
export function unlessSigned(dataDirectory: string): string {
  return new JsonMailPreferencesRepository(dataDirectory).hasSignature()
    ? ""
    : "但用户现在还没有设置签名：正文须以落款结尾，至少写明发件账户的名称（见 email_accounts_list）。";
}
