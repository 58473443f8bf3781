import * as prompts from "../../frontend/digital-human/broadcast/summaries/prompts.ts";
import type { ModelRequest, ModelServer } from "../support/modelServer/ModelServer.ts";
import type { Script } from "../support/modelServer/script.ts";

type Role = Exclude<keyof typeof prompts, "IN_HIS_LANGUAGE">;

const { IN_HIS_LANGUAGE: _, ...systems } = prompts;
const roles = Object.entries(systems) as [Role, string][];

/** The model behind a screen: it does the tasks, and beside them writes what the figure says. */
export class PresentedModel {
  /** What it answers in each role; in one that is missing it has nothing to say. */
  lines: Partial<Record<Role, Script>> = {};
  /** The roles in the order in which they were asked. */
  readonly asked: { role: Role; question: string }[] = [];
  /** The requests that were made for tasks. */
  tasks = 0;
  #tasks: Script[] = [];

  constructor(server: ModelServer) {
    server.otherwise = (request) => this.#answer(request);
  }

  /** Answers for the requests of the next task, one each. */
  work(...scripts: Script[]): void {
    this.#tasks = scripts;
  }

  #answer({ body }: ModelRequest): Script {
    const [system, question] = (body.messages as { content: unknown }[]).map(({ content }) =>
      String(content),
    );
    const role = roles.find(([, prompt]) => system?.startsWith(prompt))?.[0];
    if (!role && !body.tools && !system?.includes("知识库问答助手")) return ["A title"];
    if (!role) {
      this.tasks++;
      return this.#tasks.shift() ?? ["No task was expected"];
    }
    this.asked.push({ role, question: question ?? "" });
    const line = this.lines[role] ?? ["SKIP"];
    const [text] = Array.isArray(line) ? line : [];
    const isKnown = role === "PROGRESS_SYSTEM" && typeof text === "string" && question?.includes(text);
    return isKnown ? ["REPEAT"] : line;
  }
}
