import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate as nextTurn } from "node:timers/promises";
import sharp from "sharp";
import { MEMORY_KEEPER } from "../../../runtime/extensions/memory/askForList.ts";
import { listenOnFreePort } from "../freePort.ts";
import { anthropicMessages } from "./anthropicMessages.ts";
import { chatCompletions } from "./chatCompletions.ts";
import { PromptCache } from "./PromptCache.ts";
import { responses } from "./responses.ts";
import {
  type Answer,
  type Failure,
  type Json,
  Refusal,
  type Script,
  type Speaker,
  type Step,
  type WireFormat,
} from "./script.ts";

const LONGEST_PICTURE_SIDE = 8_000;

const formats = [chatCompletions, responses, anthropicMessages];

export interface ModelRequest {
  api: WireFormat["api"];
  path: string;
  headers: Json;
  body: Json;
  /** The caller went away before the answer was complete. */
  dropped: boolean;
}

/**
 * A model vendor on 127.0.0.1 that says what a test tells it to, in whichever wire format it is asked. It is as
 * strict as the real ones: what they refuse gets status 400 here and is listed in `refusals`.
 *
 * Base URLs: `url` for the OpenAI formats, `url` + "/anthropic" for the other one.
 */
export class ModelServer {
  readonly url: string;
  readonly requests: ModelRequest[] = [];
  /** Reviews and consolidations come when they are due: they are not among `requests` and take no played answer. */
  readonly memoryRequests: ModelRequest[] = [];
  answerMemory: (request: ModelRequest) => Script = () => ["[]"];
  readonly refusals: string[] = [];
  /** Of the requests in the form of Claude's vendor. */
  readonly cache = new PromptCache();
  /** What GET …/models lists. */
  models: Json[] = [];
  /** Answers what `play` has no script for: for tests whose requests come in no fixed order. */
  otherwise: ((request: ModelRequest) => Script) | undefined;
  readonly #scripts: Script[] = [];
  readonly #server: Server;
  #toolCalls = 0;

  private constructor(server: Server) {
    this.#server = server;
    this.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    server.on("request", (request, response) => void this.#serve(request, response));
  }

  static async start(): Promise<ModelServer> {
    const server = createServer();
    await listenOnFreePort(server);
    return new ModelServer(server);
  }

  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }

  /** After `stop`: at the same address. */
  async restart(): Promise<void> {
    const port = Number(new URL(this.url).port);
    await new Promise<void>((resolve) => this.#server.listen(port, "127.0.0.1", resolve));
  }

  /** Adds answers for the next requests, one each. */
  play(...scripts: Script[]): void {
    this.#scripts.push(...scripts);
  }

  async #serve(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = new URL(message.url ?? "/", this.url).pathname;
    if (message.method === "GET" && /^(\/[\w.-]+)+\/models$/.test(path)) {
      // A subscription has a list of another form.
      const isOfSubscription = path.startsWith("/backend-api/");
      sendJson(
        response,
        200,
        isOfSubscription ? { models: this.models } : { object: "list", data: this.models },
      );
      return;
    }
    const format = formats.find((known) => path.endsWith(known.path));
    if (!format || message.method !== "POST" || !/^(\/[\w.-]+){2,}$/.test(path)) {
      sendJson(response, 404, { error: { message: `Invalid URL (${message.method} ${path})` } });
      return;
    }
    const text = await textOf(message).catch(() => undefined);
    // A caller that is stopped in the middle of his request has not asked.
    if (text === undefined) return;
    const body = JSON.parse(text) as Json;
    const request: ModelRequest = { api: format.api, path, headers: message.headers, body, dropped: false };
    const isForMemory = text.includes(MEMORY_KEEPER);
    (isForMemory ? this.memoryRequests : this.requests).push(request);
    try {
      // Only half a character is still written as an escape here.
      if (/(?<!\\)\\ud[89a-f]/.test(JSON.stringify(body))) throw new Refusal("The body is no valid Unicode");
      await checkPictures(text);
      format.check(body, path, message.headers);
      if (body.stream !== true) throw new Refusal("Only streamed answers can be played");
      const script = isForMemory
        ? this.answerMemory(request)
        : (this.#scripts.shift() ?? this.otherwise?.(request));
      if (!script) throw new Refusal("The test has no answer for this request");
      if ("status" in script) sendFailure(response, format, script);
      else await this.#speak(response, request, format, Array.isArray(script) ? { steps: script } : script);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      this.refusals.push(error.message);
      sendJson(response, 400, format.errorBody(400, error.message));
    }
  }

  async #speak(response: ServerResponse, request: ModelRequest, format: WireFormat, answer: Answer) {
    const counted = format === anthropicMessages ? this.cache.count(request.body) : { input: 10 };
    const { steps, end, usage = { ...counted, output: 5 }, bytesAtATime } = answer;
    let cut = false;
    response.on("close", () => {
      request.dropped = !response.writableFinished && !cut;
    });
    response.writeHead(200, { "content-type": "text/event-stream" });

    let unsent = "";
    const speaker = format.speak(request.body, (data) => {
      unsent += eventText(data);
    });
    const flush = async () => {
      const bytes = Buffer.from(unsent);
      unsent = "";
      const size = bytesAtATime ?? (bytes.length || 1);
      for (let start = 0; start < bytes.length && !response.destroyed; start += size) {
        response.write(bytes.subarray(start, start + size));
        // Else the pieces travel together.
        await nextTurn();
      }
    };

    let failed = false;
    for (const step of steps) {
      await this.#take(step, speaker, flush);
      await flush();
      failed ||= typeof step === "object" && "failure" in step;
    }
    if (end === "cut") {
      cut = true;
      response.destroy();
      return;
    }
    if (!failed && end !== "unfinished") speaker.finish(end ?? "stop", usage);
    await flush();
    response.end();
  }

  async #take(step: Step, speaker: Speaker, flush: () => Promise<void>): Promise<void> {
    if (typeof step === "string") speaker.text(step);
    else if (step instanceof Promise) await step;
    else if ("thinking" in step) speaker.thinking(step.thinking);
    else if ("failure" in step) speaker.failure(step.failure);
    else {
      speaker.toolCall(step.id ?? `call_${++this.#toolCalls}`, step.toolCall);
      const pieces = Array.isArray(step.arguments) ? step.arguments : [JSON.stringify(step.arguments)];
      for (const piece of pieces) {
        if (typeof piece === "string") speaker.toolArguments(piece);
        else await piece;
        await flush();
      }
    }
  }
}

/** One that a vendor refuses ends the conversation that it stands in. */
async function checkPictures(body: string): Promise<void> {
  for (const [, picture = ""] of body.matchAll(/(?:;base64,|"data":")([\w+/]{40,}=*)"/g)) {
    const found = await sharp(Buffer.from(picture, "base64"))
      .metadata()
      .catch(() => undefined);
    if (found && Math.max(found.width, found.height) > LONGEST_PICTURE_SIDE) {
      throw new Refusal("At least one of the image dimensions exceed max allowed size: 8000 pixels");
    }
  }
}

function eventText(data: Json | "[DONE]"): string {
  if (typeof data === "string") return `data: ${data}\n\n`;
  const name = typeof data.type === "string" ? `event: ${data.type}\n` : "";
  return `${name}data: ${JSON.stringify(data)}\n\n`;
}

function sendFailure(response: ServerResponse, format: WireFormat, failure: Failure): void {
  const { status, message = `Failed with ${status}`, headers, body } = failure;
  if (body === undefined) sendJson(response, status, format.errorBody(status, message), headers);
  else response.writeHead(status, headers).end(body);
}

function sendJson(response: ServerResponse, status: number, body: Json, headers = {}): void {
  response.writeHead(status, { "content-type": "application/json", ...headers }).end(JSON.stringify(body));
}

async function textOf(message: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = [];
  for await (const piece of message) pieces.push(piece as Buffer);
  return Buffer.concat(pieces).toString("utf8");
}
