import type { BrowserActionOutcome } from "../../../host/browser/automation/actionOutcomes.ts";
import type { ChatClient, ChatRun } from "../../support/ChatClient.ts";
import type { ModelServer } from "../../support/modelServer/ModelServer.ts";
import type { Step } from "../../support/modelServer/script.ts";

export type BrowserAction = Record<string, unknown>;

/** The model's turns to speak, answered later than they are asked for. */
class Requests {
  readonly #open: ((step: Step) => void)[] = [];
  #arrived = Promise.withResolvers<void>();

  receive(): Step[] {
    const { promise, resolve } = Promise.withResolvers<void>();
    // What is added before the promise settles is said too.
    const steps: Step[] = [promise];
    this.#open.push((step) => {
      steps.push(step);
      resolve();
    });
    this.#arrived.resolve();
    return steps;
  }

  async answer(step: Step): Promise<void> {
    await this.#arrived.promise;
    this.#arrived = Promise.withResolvers();
    this.#open.shift()?.(step);
  }
}

/** A model at work in the browser, in one long turn: the test says what it does next, and looks at what has come of it. */
export class BrowserAgent {
  readonly #run: ChatRun;
  readonly #model: ModelServer;
  readonly #requests: Requests;

  private constructor(run: ChatRun, model: ModelServer, requests: Requests) {
    this.#run = run;
    this.#model = model;
    this.#requests = requests;
  }

  static async start(chat: ChatClient, model: ModelServer): Promise<BrowserAgent> {
    const requests = new Requests();
    model.otherwise = () => requests.receive();
    return new BrowserAgent(await chat.say("Go on"), model, requests);
  }

  /** The text that the chat shows of the call. */
  async call(input: object): Promise<string> {
    await this.#requests.answer({ toolCall: "browser_action", arguments: input });
    const event = await this.#run.until("TOOL_CALL_RESULT");
    const { content } = event as { content: string };
    return content.startsWith("{") ? JSON.parse(content).content[0].text : content;
  }

  /** The milliseconds that the host has spent on a call. */
  async time(input: object): Promise<number> {
    await this.call(input);
    const details = (type: string) =>
      this.#run.events.findLast((event) => event.type === type) as {
        rawEvent: { tavo: Record<string, number> };
      };
    const { startedAt = 0 } = details("TOOL_CALL_START").rawEvent.tavo;
    const { endedAt = 0 } = details("TOOL_CALL_RESULT").rawEvent.tavo;
    return endedAt - startedAt;
  }

  async act(action: BrowserAction): Promise<BrowserActionOutcome> {
    const [outcome] = JSON.parse(await this.call(action)).results;
    return outcome;
  }

  /** As the user does. */
  stop(): void {
    this.#run.stop();
  }

  async finish(): Promise<void> {
    await this.#requests.answer("Done.");
    await this.#run.end();
    this.#model.otherwise = undefined;
  }
}
