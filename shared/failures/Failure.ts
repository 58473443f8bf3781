import { browserFailures } from "./browser.ts";
import { channelFailures } from "./channels.ts";
import { expertFailures } from "./experts.ts";
import { fileFailures } from "./files.ts";
import { knowledgeFailures } from "./knowledge.ts";
import { leadFailures } from "./leads.ts";
import { mailFailures } from "./mail.ts";
import { modelFailures } from "./models.ts";
import { networkFailures } from "./network.ts";

/**
 * The texts of all failures by their codes, in Chinese and in English. "{name}" stands for one of the failure's values.
 */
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

/**
 * A failure as it is sent and stored: its text in Chinese, and the code and values by which a page says the same in
 * another language.
 */
export interface FailureReport {
  message: string;
  /** Absent when the message comes from an outside server or a library, and so can't be translated. */
  code?: string;
  values?: FailureValues;
}

/** A failure that a user may read. Code that has to recognise it checks its `code`, never its words. */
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

/**
 * The report of one of our own failures; `undefined` for an error from outside. An error that was made from a `Failure`
 * carries the report as its `failure`.
 */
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
