import { JsonMailPreferencesRepository } from "../signature/JsonMailPreferencesRepository.ts";

/**
 * Without a signature a customer would get a mail that nobody has signed. Read from the file: whoever has no mailbox yet
 * needs no mail service for this.
 */
export function unlessSigned(dataDirectory: string): string {
  return new JsonMailPreferencesRepository(dataDirectory).hasSignature()
    ? ""
    : "但用户现在还没有设置签名：正文须以落款结尾，至少写明发件账户的名称（见 email_accounts_list）。";
}
