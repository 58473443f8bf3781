import { type Lesson, lessonOf } from "./streaming/refusedRequests.ts";
import type { LLMError, Model, ModelCompat } from "./types.ts";

/** What each model's vendor has refused, such as a parameter. Without it, every request would be refused once. */
export class LearnedModels {
  readonly #lessons = new Map<string, Lesson>();

  /** The model, adapted to what its vendor has refused before. */
  known(model: Model): Model {
    return taught(model, this.#lessons.get(keyOf(model)));
  }

  /** The model, adapted so that a refused request can be repeated. Undefined if that would only be refused again. */
  learn(model: Model, error: LLMError, askedTokens = model.maxTokens): Model | undefined {
    const lesson = lessonOf(error, askedTokens);
    if (!lesson || !isNews(lesson, model)) return undefined;
    if (!lesson.isPassing) this.#remember(model, lesson);
    return taught(model, lesson);
  }

  #remember(model: Model, lesson: Lesson): void {
    const earlier = this.#lessons.get(keyOf(model));
    const compat = { ...earlier?.compat, ...lesson.compat };
    this.#lessons.set(keyOf(model), { ...earlier, ...lesson, compat });
  }
}

function keyOf({ baseUrl, id }: Model): string {
  return `${baseUrl} ${id}`;
}

function isNews({ maxTokens, compat = {} }: Lesson, model: Model): boolean {
  const known: ModelCompat = model.compat ?? {};
  const differs = (name: string) => compat[name as keyof ModelCompat] !== known[name as keyof ModelCompat];
  return maxTokens !== undefined || Object.keys(compat).some(differs);
}

function taught(model: Model, lesson: Lesson = {}): Model {
  const maxTokens = Math.min(model.maxTokens, lesson.maxTokens ?? Number.POSITIVE_INFINITY);
  return { ...model, maxTokens, compat: { ...model.compat, ...lesson.compat } };
}
