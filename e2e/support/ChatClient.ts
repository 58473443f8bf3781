import type { Event, Message, RunAgentInput } from "@ag-ui/core";
import { startChatRun } from "../../shared/api/chat.ts";
import type { RunConfiguration } from "../../shared/run.ts";
import type { ModelServer } from "./modelServer/ModelServer.ts";
import type { TestHost } from "./TestHost.ts";

let ids = 0;

/** Talks to a host as the page's run client does, in one conversation. */
export class ChatClient {
  readonly conversationId = `chat-${++ids}`;
  readonly #host: TestHost;
  readonly configuration: Omit<RunConfiguration, "assistantMessageId">;

  constructor(host: TestHost, model: ModelServer, configuration: Partial<RunConfiguration> = {}) {
    this.#host = host;
    this.configuration = {
      provider: { id: "scripted", baseUrl: `${model.url}/v1`, apiKey: "key", apiFormat: "openai-compatible" },
      model: "scripted-model",
      workspacePath: host.home,
      ...configuration,
    };
  }

  /** Begins a run; `earlier` is what a page sends along after it has been loaded. */
  say(content: string, earlier: Message[] = []): Promise<ChatRun> {
    const number = ++ids;
    const tavo: RunConfiguration = { ...this.configuration, assistantMessageId: `answer-${number}` };
    return this.send({
      threadId: this.conversationId,
      runId: `run-${number}`,
      messages: [...earlier, { id: `question-${number}`, role: "user", content }],
      state: {},
      tools: [],
      context: [],
      forwardedProps: { tavo },
    });
  }

  async send(input: RunAgentInput): Promise<ChatRun> {
    const stop = new AbortController();
    const response = await this.#host.fetch(startChatRun.path, {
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

  get answerId(): string {
    return this.input.forwardedProps.tavo.assistantMessageId;
  }

  get text(): string {
    return this.events.map((event) => (event.type === "TEXT_MESSAGE_CONTENT" ? event.delta : "")).join("");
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
