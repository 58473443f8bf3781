import { llmCall } from "../../../settings/modelAdapter/llmCall.ts";
import { getLocale, type Locale, languageOf } from "../../../shell/i18n/language.ts";
import { createLogger } from "../../../shell/logging/logger.ts";
import { TurnTaker } from "../TurnTaker.ts";
import { listed, type NextStepOption, optionsInLines, stripNextSteps } from "./nextSteps.ts";
import {
  ANALYZE_SYSTEM,
  CHAT_INTENT_SYSTEM,
  CHOICE_RESOLVE_SYSTEM,
  COMPLETED_SYSTEM,
  FINAL_SYSTEM,
  HEARTBEAT_SYSTEM,
  IN_HIS_LANGUAGE,
  INTENT_SYSTEM,
  JUDGE_SYSTEM,
  KB_INTENT_SYSTEM,
  NEXT_STEP_DETECT_SYSTEM,
  NEXT_STEPS_SYSTEM,
  PROGRESS_SYSTEM,
} from "./prompts.ts";

const log = createLogger("broadcast");

/**
 * How long the model may take to write a line that the avatar says. Later the line would be out of date, and the next
 * ones wait for it.
 */
const LIMIT_MS = 15_000;
const LINE_TOKENS = 1000;
const JUDGE_TOKENS = 20;
const CHOICE_TOKENS = 300;

const SHORTEST_REQUEST = 2;
const SHORTEST_LOG = 20;
const LONGEST_LOG = 2000;
const LONGEST_ANSWER = 1500;
const LONGEST_HISTORY = 500;
const ANSWER_END = 200;
const SHORTEST_NOTICE = 5;

// Each of these functions asks the user's model once. None of them throws: if the model gives no text, the avatar says
// nothing.

/** What the avatar says before the work begins, to confirm what the user has asked for. */
export function summarizeIntent(request: string): Promise<string> {
  return confirmation(INTENT_SYSTEM, request);
}

/** What the avatar says first when a question is to be answered from the knowledge bases. */
export function summarizeKbIntent(question: string): Promise<string> {
  return confirmation(KB_INTENT_SYSTEM, question);
}

async function confirmation(system: string, request: string): Promise<string> {
  const text = request.trim();
  return text.length < SHORTEST_REQUEST ? "" : line(system, text, languageOf(text) ?? getLocale());
}

/** Says what is new in a run's log and was not said before. */
export async function summarizeProgress(runLog: string, history: string, language: Locale): Promise<string> {
  const told = history && `【最近播报历史】\n${history}`;
  return progress(PROGRESS_SYSTEM, runLog, told, language);
}

/** Says what is new in a run's log. `judgeBroadcast` then decides whether this is worth saying. */
export async function analyzeProgress(runLog: string, language: Locale): Promise<string> {
  return progress(ANALYZE_SYSTEM, runLog, "", language);
}

async function progress(system: string, runLog: string, told: string, language: Locale): Promise<string> {
  const text = runLog.trim();
  if (text.length < SHORTEST_LOG) return "";
  const shown = text.length > LONGEST_LOG ? `…（早期日志已省略）\n${text.slice(-LONGEST_LOG)}` : text;
  const material = ["【任务状态】进行中", told, `【执行日志】${shown}`];
  return line(system, material.filter(Boolean).join("\n\n"), language);
}

/** Whether the line says anything that earlier lines have not said. */
export async function judgeBroadcast(candidate: string, history: string): Promise<boolean> {
  const text = candidate.trim();
  if (!text) return false;
  if (!history.trim()) return true;
  const question = `【候选播报】\n${text}\n\n【已播报历史】\n${history}`;
  return (await ask(JUDGE_SYSTEM, question, JUDGE_TOKENS)) === "播报";
}

/** Sums up an answer in a sentence or two. Gives no text for a long answer, which the user had better read. */
export async function summarizeFinal(answer: string, history: string, language: Locale): Promise<string> {
  const text = answer.trim();
  if (!text || text.length > LONGEST_ANSWER) return "";
  const result = stripNextSteps(text);
  const told = history && `【最近播报历史】\n${history.slice(-LONGEST_HISTORY)}\n\n【最终回答】`;
  return result && line(FINAL_SYSTEM, told + result, language);
}

/** Writes the line in which the avatar offers the next steps. */
export async function summarizeNextSteps(
  options: readonly NextStepOption[],
  language: Locale,
): Promise<string> {
  return options.length === 0 ? "" : line(NEXT_STEPS_SYSTEM, `【下一步选项】\n${listed(options)}`, language);
}

/** Asks the model which next steps an answer offers. Needed if `extractNextStepOptions` has found no list of them. */
export async function detectNextStepOptionsByLLM(answer: string): Promise<NextStepOption[]> {
  const text = answer.trim();
  if (!text) return [];
  const found = await ask(NEXT_STEP_DETECT_SYSTEM, `【最终回答末尾】\n${text.slice(-ANSWER_END)}`);
  return isSilence(found) ? [] : optionsInLines(found);
}

/** The number of the option that the user means; undefined if the model finds none. */
export async function resolveChoiceIndex(
  reply: string,
  options: readonly NextStepOption[],
): Promise<number | undefined> {
  const text = reply.trim();
  if (!text || options.length === 0) return undefined;
  const question = `【选项列表】\n${listed(options)}\n\n【用户语音】${text}`;
  const index = Number((await ask(CHOICE_RESOLVE_SYSTEM, question, CHOICE_TOKENS)).replace(/\D/g, ""));
  return index >= 1 && index <= options.length ? index : undefined;
}

/** Says what the agent is doing, judging by the names of the tools that it uses. */
export async function summarizeHeartbeat(toolNames: readonly string[], language: Locale): Promise<string> {
  const names = toolNames.filter(Boolean).join("、");
  return names && line(HEARTBEAT_SYSTEM, `正在执行的工具：${names}`, language);
}

const fallbackNotices = new TurnTaker();

/** Says that the task has ended. If the model writes nothing, `fallbacks` are used in turn. */
export async function summarizeCompleted(fallbacks: readonly string[], language: Locale): Promise<string> {
  const notice = await line(COMPLETED_SYSTEM, "请生成一句任务完成告知", language);
  return notice.length >= SHORTEST_NOTICE ? notice : fallbackNotices.take(fallbacks);
}

/** Whether people are talking to each other ("人人闲聊") or giving the avatar an instruction ("人机指令"). */
export type ChatIntent = "人人闲聊" | "人机指令";

/** Tells whether an utterance is meant for the avatar. In doubt it is. */
export async function summarizeChatIntent(
  utterance: string,
  recentRequests: readonly string[],
): Promise<ChatIntent> {
  const text = utterance.trim();
  if (text.length < SHORTEST_REQUEST) return "人机指令";
  const earlier = recentRequests.map((request, place) => `${place + 1}. ${request}`).join("\n");
  const context = earlier && `【历史提问上下文】\n${earlier}\n\n`;
  const verdict = await ask(CHAT_INTENT_SYSTEM, `${context}【当前语句】${text}`);
  return verdict.includes("人人闲聊") || verdict.startsWith("人人") ? "人人闲聊" : "人机指令";
}

/** Has the model write a line for the avatar, in the language of the user's request. */
async function line(system: string, content: string, language: Locale): Promise<string> {
  const text = await ask(language === "zh-CN" ? system : system + IN_HIS_LANGUAGE, content);
  return isSilence(text) ? "" : text;
}

const isSilence = (text: string) => text === "" || text === "SKIP" || text === "REPEAT" || text === "NONE";

async function ask(system: string, content: string, maxTokens = LINE_TOKENS): Promise<string> {
  try {
    const signal = AbortSignal.timeout(LIMIT_MS);
    const messages = [{ role: "user", content } as const];
    const { text, isCutOff } = await llmCall({ system, messages, maxTokens, signal });
    // The model's answer may have been cut off, and half a sentence is not worth saying.
    return isCutOff ? "" : text.trim();
  } catch (error) {
    log.warn("The model has written no line", error);
    return "";
  }
}
