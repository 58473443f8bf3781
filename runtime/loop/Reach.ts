import type { ApprovalSubject } from "../../shared/runEvents.ts";

/** What a call touches outside its conversation. Gates, limits and reports ask this, never a tool's name. */
export interface Reach {
  /** Files and folders, as the tool takes them: relative ones begin in the working folder. */
  reads?: readonly string[];
  writes?: readonly string[];
  /** What stands there now, and what would take its place. */
  replaces?(): Promise<Replacement>;
  /** Command lines. */
  runs?: readonly string[];
  /** Mails in the user's name. */
  sends?: readonly OutgoingMail[];
  /** A message through the user's chat channels. */
  posts?: ChatPost;
  /** What will stand below the user's mails from now on. */
  signs?: string;
  /**
   * The record that it changes and that is no file: a task's name, a page's title, a table. A failed call is made good by
   * a later one for the same record; `true` stands for whatever its tool keeps.
   */
  keeps?: string | boolean;
  /** It changes what later runs are told, or what tools they have. */
  teaches?: Lesson;
  /** What it hands to websites and other servers. */
  uploads?: readonly Upload[];
  /** What it writes on websites and asks of other servers, too short for an upload. */
  tells?: readonly Upload[];
  /** Its result may hold what others have written. A file can still be the user's, a website's text is not. */
  hears?: boolean | "site";
  /** Not to be done without the user's word, unless the run never asks: what he is asked. */
  asks?: { description: string; subject?: ApprovalSubject };
}

export interface Replacement {
  was: string;
  now: string;
}

export interface Lesson {
  kind: "task" | "skill" | "expert" | "server" | "memory" | "knowledge" | "file";
  /** What will be told, or the server's command or address. */
  text: string;
  /** What the user has set up goes, or runs at other times. */
  isChange?: boolean;
}

export interface Upload {
  /** The server's name, where the call tells it. */
  to?: string;
  /** The text itself, or what names the files. */
  text: string;
  /** The text is the address: no news to its server if the run has only come across it. */
  isAddress?: boolean;
}

export interface OutgoingMail {
  recipients: readonly string[];
  subject: string;
  text?: string;
  attachments: readonly string[];
  /** The name of each, and what it says if it was made for this mail. */
  enclosed?: readonly string[];
  /** To one that the user has got. */
  isAnswer?: boolean;
  /** Not one mail, but all that the runs of a scheduled task will send; its name is the subject. */
  isOfTask?: boolean;
}

export interface ChatPost {
  text: string;
  /** The names of those who would get it, and are neither the user nor chosen by him for such messages. */
  findOthers(): Promise<readonly string[]>;
  /** Those who have been found so far. */
  foundOthers?(): readonly string[];
}

const JSON_SYNTAX = /"\w+"\s*:|[{}[\]",]/g;

/** A question to a service is short, and would fit into an address as well. */
export const isMoreThanQuestion = (text: string): boolean => text.replace(JSON_SYNTAX, "").length > 200;

/** An address can hold a whole list. */
export function uploadInAddress(address: string): Upload[] {
  const { protocol, hostname, pathname, search } = URL.parse(address) ?? {};
  if (!/^https?:$/.test(protocol ?? "")) return [];
  const told = `${pathname}${search}`.replace(/%../g, "x");
  return isMoreThanQuestion(told) ? [{ to: hostname, text: address, isAddress: true }] : [];
}

export const reachesNothing = (): Reach => ({});
export const hearsOthers = (): Reach => ({ hears: true });
export const keepsWhatItWrites = (): Reach => ({ keeps: true });
export const addsToKnowledge = (text: string, reads: readonly string[] = []): Reach => ({
  keeps: true,
  reads,
  teaches: { kind: "knowledge", text },
});
