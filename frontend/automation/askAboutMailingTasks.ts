import type { ChatMessage } from "../../shared/conversation.ts";
import { mailAddressesIn } from "../../shared/mailAddresses.ts";
import type { ScheduledTask } from "../../shared/schedule.ts";
import { getConversationMessagesForModel } from "../conversations/chat/chatStore.ts";
import { frontendConfirmationService } from "../shell/confirmation/FrontendConfirmationService.ts";
import { format, getTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";
import { useScheduleStore } from "./scheduleStore.ts";

const RUNS_LOOKED_AT = 3;

/** Older versions let every task of the user's mail anybody. Those that did so go on only if he says so, once. */
export async function askAboutMailingTasks(): Promise<void> {
  const { tasks } = useScheduleStore.getState();
  const undecided = Object.values(tasks).filter(
    ({ mailsFound, mailsOnlyNamed, runs }) => (mailsFound ?? mailsOnlyNamed) === undefined && runs.length > 0,
  );
  const mailing: ScheduledTask[] = [];
  for (const task of undecided) {
    if (await hasMailedOthers(task)) mailing.push(task);
    else await scheduledTaskRepositoryClient.update(task.id, { mailsFound: false });
  }
  if (mailing.length === 0) return;
  const texts = getTexts(scheduleTexts);
  const names = mailing.map(({ name }) => `“${name}”`).join(texts.nameSeparator);
  const mailsFound = await frontendConfirmationService.confirm({
    title: texts.mailsFoundQuestion,
    message: format(texts.mailsFoundExplained, { names }),
    confirmText: texts.allow,
    cancelText: texts.dontAllow,
  });
  for (const { id } of mailing) await scheduledTaskRepositoryClient.update(id, { mailsFound });
}

async function hasMailedOthers({ prompt, runs }: ScheduledTask): Promise<boolean> {
  const named = mailAddressesIn(prompt);
  for (const { conversationId } of runs.slice(0, RUNS_LOOKED_AT)) {
    // The user may have deleted the conversation.
    const messages = await getConversationMessagesForModel(conversationId).catch((): ChatMessage[] => []);
    if (messages.flatMap(recipientsIn).some((address) => !named.includes(address))) return true;
  }
  return false;
}

function recipientsIn(message: ChatMessage): string[] {
  const calls = (message.role === "assistant" && message.toolCalls) || [];
  return calls.flatMap(({ name, input, isError }) => {
    if (isError || (name !== "email_send" && name !== "jov_mail_send")) return [];
    return mailAddressesIn([input.to, input.cc, input.bcc, input.email].join(" "));
  });
}
