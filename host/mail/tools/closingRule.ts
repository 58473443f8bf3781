import { JsonMailPreferencesRepository } from "../signature/JsonMailPreferencesRepository.ts";

/** How a mail of the agent is to end. Who has no mailbox yet is told without the mail service being started. */
export function closingRule(dataDirectory: string): string {
  return new JsonMailPreferencesRepository(dataDirectory).hasSignature()
    ? "系统会自动附加用户的签名，正文不要再写落款。"
    : "用户还没有设置签名：正文须以落款结尾，至少写明发件账户的名称（见 email_accounts_list）。";
}
