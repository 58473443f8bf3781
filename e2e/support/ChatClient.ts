import type { Event, Message, RunAgentInput } from "@ag-ui/core";
import { startChatRun } from "../../shared/api/chat.ts";
import { commitConversationEvents } from "../../shared/api/conversations.ts";
import type { ConversationJournalEvent } from "../../shared/conversation.ts";
import type { RunConfiguration } from "../../shared/run.ts";
import type { ModelServer } from "./modelServer/ModelServer.ts";
import type { TestHost } from "./TestHost.ts";

type ConversationEvent = ConversationJournalEvent extends infer Each
  ? Each extends ConversationJournalEvent
    ? Omit<Each, "eventId">
    : never
  : never;

let ids = 0;

/** Talks to a host as the page's run client does, in one conversation. */
export class ChatClient {
  readonly conversationId = `chat-${++ids}`;
  host: TestHost;
  readonly #configuration: Omit<RunConfiguration, "assistantMessageId">;
  readonly #runs: ChatRun[] = [];

  constructor(host: TestHost, model: ModelServer, configuration: Partial<RunConfiguration> = {}) {
    this.host = host;
    this.#configuration = {
      provider: {
        id: "scripted",
        baseUrl: `${model.url}/v1`,
        apiKey: "sk-scripted",
        apiFormat: "openai-compatible",
      },
      model: "scripted-model",
      workspacePath: host.home,
      ...configuration,
    };
  }

  /**
   * Stores the message and begins a run: with the whole conversation as the first one of a page does, or for the
   * question of an earlier run that is asked anew. The configuration is for this run alone.
   */
  async say(
    content: string,
    { withHistory = false, questionId = "" } = {},
    configuration: Partial<RunConfiguration> = {},
  ): Promise<ChatRun> {
    const number = ++ids;
    const question = { id: questionId || `question-${number}`, role: "user" as const, content };
    await this.commit({ type: "message.upsert", message: { ...question, timestamp: Date.now() } });
    const assistantMessageId = `answer-${number}`;
    const tavo: RunConfiguration = { ...this.#configuration, ...configuration, assistantMessageId };
    const run = await this.#send({
      threadId: this.conversationId,
      runId: `run-${number}`,
      messages: [...(withHistory ? this.#runs.flatMap((earlier) => earlier.messages) : []), question],
      state: {},
      tools: [],
      context: [],
      forwardedProps: { tavo },
    });
    this.#runs.push(run);
    return run;
  }

  /** Answers the question that has ended the run's response. */
  decide({ input, events }: ChatRun, approved: boolean): Promise<ChatRun> {
    const last = events.at(-1);
    const outcome = last?.type === "RUN_FINISHED" ? last.outcome : undefined;
    if (outcome?.type !== "interrupt") throw new Error("The run has not asked anything");
    const resume = outcome.interrupts.map(({ id }) => ({
      interruptId: id,
      status: "resolved" as const,
      payload: { approved },
    }));
    return this.#send({ ...input, runId: `run-${++ids}`, parentRunId: input.runId, resume });
  }

  async commit(event: ConversationEvent): Promise<void> {
    const events = [{ eventId: `event-${++ids}`, ...event }];
    await this.host.call(commitConversationEvents, { conversationId: this.conversationId, events });
  }

  async #send(input: RunAgentInput): Promise<ChatRun> {
    const stop = new AbortController();
    const response = await this.host.fetch(startChatRun.path, {
      method: startChatRun.method,
      headers: { accept: "text/event-stream" },
      body: JSON.stringify(input),
      signal: stop.signal,
    });
    return new ChatRun(input, response, stop);
  }
}

/** One response of a run, read as it comes. */
export class ChatRun {
  readonly input: RunAgentInput;
  readonly events: Event[] = [];
  readonly #stop: AbortController;
  readonly #stream: AsyncGenerator<Event>;

  constructor(input: RunAgentInput, response: Response, stop: AbortController) {
    this.input = input;
    this.#stop = stop;
    this.#stream = eventsOf(response);
  }

  get questionId(): string {
    return this.input.messages.at(-1)?.id ?? "";
  }

  get answerId(): string {
    return this.input.forwardedProps.tavo.assistantMessageId;
  }

  get text(): string {
    return this.events.map((event) => (event.type === "TEXT_MESSAGE_CONTENT" ? event.delta : "")).join("");
  }

  /** The question and its answer, as a page sends them along later. */
  get messages(): Message[] {
    return [...this.input.messages.slice(-1), { id: this.answerId, role: "assistant", content: this.text }];
  }

  /** Reads on to the next event of this kind. */
  async until(type: `${Event["type"]}`): Promise<Event> {
    for (;;) {
      const { value, done } = await this.#stream.next();
      if (done) throw new Error(`The run ended without ${type}:\n${JSON.stringify(this.events, null, 1)}`);
      this.events.push(value);
      if (value.type === type) return value;
    }
  }

  async end(): Promise<Event[]> {
    for await (const event of this.#stream) this.events.push(event);
    return this.events;
  }

  /** Goes away, as a page does whose user stops the run. */
  stop(): void {
    this.#stop.abort();
  }
}

async function* eventsOf(response: Response): AsyncGenerator<Event> {
  if (!response.headers.get("content-type")?.startsWith("text/event-stream")) {
    throw new Error(`The run was refused: ${await response.text()}`);
  }
  let unread = "";
  for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const records = (unread + text).split("\n\n");
    unread = records.pop() ?? "";
    for (const record of records)
      if (record.startsWith("data: ")) yield JSON.parse(record.slice("data: ".length));
  }
}
