import { existsSync, readFileSync } from "node:fs";
import type { ModelRequest, ModelServer } from "../../support/modelServer/ModelServer.ts";
import type { Script, Step } from "../../support/modelServer/script.ts";
import { until } from "../../support/TestHost.ts";

interface Message {
  role: string;
  content: unknown;
}

/** A function gets the tool results so far, and the prompt. */
type Answer = Script | ((results: string[], prompt: string) => Script);

/** Scripts a model for sessions that ask in no fixed order: each is known by how its latest prompt begins. */
export class ScriptsByTask {
  readonly #model: ModelServer;
  readonly #answers = new Map<string, Answer[]>();

  constructor(model: ModelServer) {
    this.#model = model;
    model.otherwise = (request) => {
      const task = [...this.#answers.keys()].findLast((each) => promptOf(request).startsWith(each)) ?? "";
      const messages = messagesOf(request);
      const turn = messages.slice(messages.findLastIndex(({ role }) => role === "user"));
      const answer = this.#answers.get(task)?.[turn.filter(({ role }) => role === "assistant").length];
      if (!answer) return { status: 400, message: `No script for "${promptOf(request)}"` };
      return typeof answer === "function" ? answer(resultsIn(request), promptOf(request)) : answer;
    };
  }

  on(task: string, ...answers: Answer[]): void {
    this.#answers.set(task, answers);
  }

  /** The latest request that was made for a task. */
  seenBy(task: string) {
    const request = this.#model.requests.findLast((each) => promptOf(each).startsWith(task));
    if (!request) throw new Error(`Nobody has asked the model for "${task}"`);
    const tools = request.body.tools as { function: { name: string } }[];
    return {
      model: request.body.model,
      instructions: textOf(messagesOf(request)[0]),
      everything: JSON.stringify(messagesOf(request)),
      tools: tools.map((tool) => tool.function.name),
      results: resultsIn(request),
    };
  }

  hasAsked(task: string): boolean {
    return this.#model.requests.some((each) => promptOf(each).startsWith(task));
  }
}

export const call = (toolCall: string, input: object): Step[] => [{ toolCall, arguments: input }];

/** A command that runs until it is ended, and notes its process id. */
export const endlessCommand = (pidFile: string) =>
  call("bash", { command: `echo $$ > ${pidFile}; sleep 600` });

export async function pidIn(pidFile: string): Promise<number> {
  await until(() => existsSync(pidFile) && readFileSync(pidFile, "utf8").endsWith("\n"));
  return Number(readFileSync(pidFile, "utf8"));
}

/** Waits for the latest run that was launched in the background. */
export const waitForRun = (results: string[]) =>
  call("subagent_wait", { id: results.flatMap((text) => /as run ([\w-]+)/.exec(text)?.[1] ?? []).at(-1) });

function messagesOf({ body }: ModelRequest): Message[] {
  return body.messages as Message[];
}

function promptOf(request: ModelRequest): string {
  const said = textOf(messagesOf(request).findLast(({ role }) => role === "user"));
  // After a stop the program's note stands before the prompt.
  return said.replace(/^.*\[Automatic note, [^\]]*\]/s, "");
}

function resultsIn(request: ModelRequest): string[] {
  return messagesOf(request)
    .filter(({ role }) => role === "tool")
    .map(textOf);
}

function textOf(message: Message | undefined): string {
  const content = message?.content;
  return Array.isArray(content) ? content.map((part) => part.text ?? "").join("") : String(content);
}
