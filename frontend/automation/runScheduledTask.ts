import type { ChatToolCall } from "../../shared/conversation.ts";
import { originOfTask, type ScheduledTask } from "../../shared/schedule.ts";
import { withTaskInstructions } from "../../shared/scheduledPrompt.ts";
import { openConversation } from "../chat/openConversation.ts";
import { runChatTurn } from "../chat/runChatTurn.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { unsentLines } from "../conversations/messages/unsentLines.ts";
import { plainTextOf } from "../im/outbound/plainTextOf.ts";
import { runSources } from "../run/runSources.ts";
import { sendNotification } from "../shell/desktopBridge/notifications.ts";
import { getTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useNoticeBadgeStore } from "../shell/notices/noticeBadgeStore.ts";
import { failureText } from "../shell/toasts/showFailure.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";
import { hasAchievedNothing } from "./hasAchievedNothing.ts";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";
import { useScheduleStore } from "./scheduleStore.ts";

const LONGEST_NEWS = 100;

const log = createLogger("Scheduler");

/** One run in a conversation of its own, beside whatever the user is doing. It records its outcome and never fails. */
export async function runScheduledTask(task: ScheduledTask): Promise<void> {
  const { id, name, workspacePath } = task;
  const { startRun, completeRun, errorRun } = useScheduleStore.getState();
  log.info(`Executing task: ${name} (${id})`);
  const conversationId = beginConversation(task);
  const runId = startRun(id, conversationId);
  try {
    await persistTask(id);
    const outcome = await runChatTurn(conversationId, promptOf(task), workspacePath, {
      isAnnouncedByCaller: true,
      origin: originOfTask(task),
    });
    if (outcome === "stopped") {
      // Nobody wants news of what he has stopped himself.
      errorRun(id, runId, getTexts(scheduleTexts).runStopped);
      await persistTask(id);
      return;
    }
    const calls = callsIn(conversationId);
    const isInVain = hasAchievedNothing(calls);
    const failure = isInVain ? getTexts(scheduleTexts).runInVain : "";
    if (!isInVain) {
      completeRun(id, runId);
      await persistTask(id);
    }
    const { answer: said, undone } = outcome === "silent" ? { answer: "(无结果)", undone: [] } : outcome;
    // Whoever gets the text alone sees no notice below it.
    const notices = [...unsentLines(calls), ...undone].join("\n");
    const answer = [said, notices, failure].filter(Boolean).join("\n\n");
    // The user may have taken the recipient out meanwhile, or the task.
    const outputChannelId = useScheduleStore.getState().tasks[id]?.outputChannelId;
    const undelivered = outputChannelId && (await pushToIMChannel(name, outputChannelId, answer));
    const { outputPushFailed, notifiedCompleted, notifiedError } = getTexts(scheduleTexts);
    if (isInVain) {
      errorRun(id, runId, failure);
      await persistTask(id);
      // A reminder is one also when the agent has tried more than that.
      announce(task, conversationId, "error", notifiedError, `${failure}\n${plainTextOf(said)}`);
      return;
    }
    if (undelivered) {
      // Whoever comes back hours later finds it in the list of runs.
      completeRun(id, runId, undelivered);
      await persistTask(id);
    }
    if (undelivered) announce(task, conversationId, "error", outputPushFailed, undelivered);
    else announce(task, conversationId, "success", notifiedCompleted, plainTextOf(said));
    log.info(`Task completed: ${name}`);
  } catch (error) {
    const message = failureText(error);
    errorRun(id, runId, message);
    await persistTask(id);
    log.error(`Task error: ${name}`, error);
    announce(task, conversationId, "error", getTexts(scheduleTexts).notifiedError, message);
  }
}

function beginConversation({ id, name, projectId, workspacePath }: ScheduledTask): string {
  const { createConversation, renameConversation } = useChatStore.getState();
  const options = { scheduledTaskId: id, projectId, skipActivate: true };
  const conversationId = createConversation(workspacePath, options);
  const time = new Date().toLocaleString("zh-CN", {
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });
  renameConversation(conversationId, `[定时] ${name} - ${time}`);
  return conversationId;
}

function callsIn(conversationId: string): ChatToolCall[] {
  const { messages = [] } = useChatStore.getState().conversations[conversationId] ?? {};
  return messages.flatMap((message) => (message.role === "assistant" && message.toolCalls) || []);
}

function promptOf({ prompt, skillName, outputChannelId }: ScheduledTask): string {
  const text = withTaskInstructions(prompt, Boolean(outputChannelId));
  return skillName ? `/${skillName} ${text}` : text;
}

/** The run goes on when the host cannot be told: the next record carries it too. */
async function persistTask(taskId: string): Promise<void> {
  const task = useScheduleStore.getState().tasks[taskId];
  if (!task) return;
  await scheduledTaskRepositoryClient
    .persistSnapshot(task)
    .catch((error) => log.error(`failed to persist task ${taskId}:`, error));
}

/** Gives why the message has not arrived. */
async function pushToIMChannel(name: string, channel: string, answer: string): Promise<string | undefined> {
  const { success, message } = await runSources().pushToChannel({
    action: "send",
    channel,
    targetType: "channel_default",
    message: answer,
    title: name,
    isTaskResult: true,
  });
  if (success) {
    log.info(`Result pushed through channel: ${name}`);
    return undefined;
  }
  log.error(`IM push failed for ${name}: ${message}`);
  return message || getTexts(scheduleTexts).outputPushFailed;
}

/**
 * The user did not begin the run, and may come back hours later: its conversation stays marked until he opens it.
 * A run that has ended well may still report that a site has signed him out, so the news begins with what it says.
 */
function announce(
  { name, runs }: ScheduledTask,
  conversationId: string,
  type: "success" | "error",
  title: string,
  news: string,
): void {
  const message = `${name}: ${news.slice(0, LONGEST_NEWS)}`;
  sendNotification(title, message, { onlyWhenMinimized: true, conversationId }).catch(() => {});
  const label = getTexts(scheduleTexts).viewConversation;
  const actions = [{ label, onClick: () => openConversation(conversationId) }];
  useToastStore.getState().addToast({ type, title, message, actions });
  const { increment, clear } = useNoticeBadgeStore.getState();
  // Of an hourly task the newest result counts: nobody opens all that came before.
  for (const earlier of runs) clear(earlier.conversationId);
  if (useChatStore.getState().activeConversationId !== conversationId) increment(conversationId);
}
