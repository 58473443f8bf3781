import type { Message } from "../../../runtime/models/types.ts";
import { slashCommand } from "../../../runtime/resources/slashCommand.ts";
import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import type { ReadStoredImages } from "../history/storedImages.ts";
import { backendUserImagePrompt } from "../history/userImages.ts";
import type { BackendToolContext } from "../tools/BackendToolSpec.ts";

const CONTINUE_PROMPT = "你的回答因长度限制中断了。请从中断处直接继续，不要重复已经写出的内容。";

interface TurnPrompt {
  context: BackendToolContext;
  /** The text that is added after the user's message. */
  turnTail: string;
  signal: AbortSignal;
  readImages: ReadStoredImages;
  /** Called before the session gets a prompt that the user has not written. */
  beforeContinuation(): void;
}

/** Has the session answer the user's message. Returns the messages of this turn. */
export async function promptSession(session: AgentSession, turn: TurnPrompt): Promise<Message[]> {
  const { context, signal, turnTail, beforeContinuation } = turn;
  const { message, userMessageId, history } = context.request;
  const asked = history.findLast(({ id }) => id === userMessageId);
  const content = asked && (await turn.readImages(asked)).content;
  const seesImages = session.model.input.includes("image");
  const { images, context: notes } = backendUserImagePrompt(content, seesImages);
  const text = runtimeDispatchesCommand(session, message) ? message : joinedTexts(message, notes, turnTail);

  signal.throwIfAborted();
  session.beginTurn(userMessageId);
  const start = session.messages.length;
  await session.prompt(text, { images });
  signal.throwIfAborted();
  const answer = session.messages.slice(start).findLast(({ role }) => role === "assistant");
  if (answer?.role === "assistant" && answer.stopReason === "length") {
    beforeContinuation();
    await session.prompt(CONTINUE_PROMPT, { expandTemplates: false });
    signal.throwIfAborted();
  }
  return session.messages.slice(start);
}

export function joinedTexts(...texts: string[]): string {
  return texts.filter((text) => text.trim()).join("\n\n");
}

/** Whether the session itself handles a message such as "/name …". Such a message must reach it unchanged. */
function runtimeDispatchesCommand(session: AgentSession, message: string): boolean {
  const { name = "" } = slashCommand(message) ?? {};
  return name.startsWith("skill:") ? session.hasSkill(name.slice("skill:".length)) : session.hasCommand(name);
}
