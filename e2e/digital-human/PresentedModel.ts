import * as prompts from "../../frontend/digital-human/broadcast/summaries/prompts.ts";
import type { ModelRequest, ModelServer } from "../support/modelServer/ModelServer.ts";
import type { Script } from "../support/modelServer/script.ts";

type Role = Exclude<keyof typeof prompts, "IN_ENGLISH">;

/** The model behind a screen: it does the tasks, and beside them writes what the figure says. */
export class PresentedModel {
  /** What is asked for each line; a role that is missing is silent. */
  readonly lines: Partial<Record<Role, Script>> = {};
  /** The roles in the order in which they were asked. */
  readonly asked: { role: Role; question: string }[] = [];
  readonly #tasks: Script[] = [];

  constructor(server: ModelServer) {
    server.otherwise = (request) => this.#answer(request);
  }

  /** Answers for the requests of the tasks to come, one each. */
  work(...scripts: Script[]): void {
    this.#tasks.push(...scripts);
  }

  #answer({ body }: ModelRequest): Script {
    const [system, question] = (body.messages as { content: unknown }[]).map(({ content }) => String(content));
    const role = (Object.keys(prompts) as (keyof typeof prompts)[]).find(
      (name): name is Role => name !== "IN_ENGLISH" && Boolean(system?.startsWith(prompts[name])),
    );
    if (!role) return body.tools ? (this.#tasks.shift() ?? ["No task was expected"]) : ["A title"];
    this.asked.push({ role, question: question ?? "" });
    return this.lines[role] ?? ["SKIP"];
  }
}
