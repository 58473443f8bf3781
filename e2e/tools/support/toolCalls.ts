import type { ToolCallResultMetadata } from "../../../shared/runEvents.ts";
import type { ChatClient, ChatRun } from "../../support/ChatClient.ts";
import type { ModelServer } from "../../support/modelServer/ModelServer.ts";

export type ToolCall = [name: string, input: object];

export interface CallResult extends ToolCallResultMetadata {
  text: string;
}

/** Lets the model make these calls, one after another, and then say "Done." */
export function playCalls(model: ModelServer, ...calls: ToolCall[]): void {
  model.play(
    calls.map(([toolCall, input]) => ({ toolCall, arguments: input })),
    ["Done."],
  );
}

/** A whole turn with these calls. Answers what the chat shows of each. */
export async function turnOf(
  chat: ChatClient,
  model: ModelServer,
  ...calls: ToolCall[]
): Promise<CallResult[]> {
  playCalls(model, ...calls);
  const run = await chat.say("Go on");
  await run.end();
  if (run.text !== "Done.") throw new Error(`The turn did not go on: ${JSON.stringify(run.events.at(-1))}`);
  return resultsOf(run);
}

export function resultsOf({ events }: ChatRun): CallResult[] {
  return events.flatMap((event) =>
    event.type === "TOOL_CALL_RESULT" ? { ...event.rawEvent.tavo, text: event.content } : [],
  );
}

interface ModelMessage {
  role: string;
  content: string | { type: string; image_url?: { url: string } }[];
}

function latestMessages(model: ModelServer): ModelMessage[] {
  return (model.requests.at(-1)?.body.messages ?? []) as ModelMessage[];
}

/** The results in the model's latest request. */
export function resultsSeenBy(model: ModelServer): string[] {
  return latestMessages(model).flatMap(({ role, content }) => (role === "tool" ? String(content) : []));
}

/** The pictures in the model's latest request, as data URLs. */
export function picturesSeenBy(model: ModelServer): string[] {
  return latestMessages(model).flatMap(({ content }) =>
    Array.isArray(content) ? content.flatMap((part) => part.image_url?.url ?? []) : [],
  );
}
