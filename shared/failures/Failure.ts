import { browserFailures } from "./browser.ts";
import { channelFailures } from "./channels.ts";
import { expertFailures } from "./experts.ts";
import { fileFailures } from "./files.ts";
import { knowledgeFailures } from "./knowledge.ts";
import { leadFailures } from "./leads.ts";
import { mailFailures } from "./mail.ts";
import { modelFailures } from "./models.ts";
import { networkFailures } from "./network.ts";

/** By code: the text in Chinese and in English, with "{name}" where a value goes. A domain's table is a line here. */
const texts = {
  ...browserFailures,
  ...channelFailures,
  ...expertFailures,
  ...fileFailures,
  ...knowledgeFailures,
  ...leadFailures,
  ...mailFailures,
  ...modelFailures,
  ...networkFailures,
};

export type FailureCode = keyof typeof texts;
export type FailureValues = Record<string, string | number>;

/** What travels of a failure, and is stored: its Chinese text, and what says the same in another language. */
export interface FailureReport {
  message: string;
  /** Nothing for what an outside server or a library has said. */
  code?: string;
  values?: FailureValues;
}

/** A failure that a user may read. Whoever has to recognise it asks for the code, never for its words. */
export class Failure extends Error {
  override readonly name = "Failure";
  readonly code: FailureCode;
  readonly values: FailureValues;

  constructor(code: FailureCode, values: FailureValues = {}, options?: ErrorOptions) {
    super(filled(texts[code][0], values), options);
    this.code = code;
    this.values = values;
  }
}

export function reportOf(error: unknown): FailureReport {
  return ownReportOf(error) ?? { message: error instanceof Error ? error.message : String(error) };
}

/** Nothing for what others have said. An error made of a failure, or of its report, carries that as its `failure`. */
export function ownReportOf(error: unknown): FailureReport | undefined {
  if (error instanceof Failure) return { message: error.message, code: error.code, values: error.values };
  return (Object(error) as { failure?: FailureReport }).failure;
}

export function inEnglish({ message, code = "", values = {} }: FailureReport): string {
  return Object.hasOwn(texts, code) ? filled(texts[code as FailureCode][1], values) : message;
}

function filled(text: string, values: FailureValues): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => String(values[name] ?? placeholder));
}
