import type { ChatUserMessage } from "./conversation.ts";
import type { RunOrigin } from "./RunOrigin.ts";
import type { PermissionMode } from "./run.ts";

/** What a run may do. Whoever decides something about a run asks this, never who began it. */
export interface RunRights {
  /** Without them the model answers from the messages alone. */
  hasTools: boolean;
  /** What becomes of a call that needs the user's word: he is asked, nobody can be, or he wants no questions. */
  word: "asked" | "refused" | "given";
  /** Nobody watches the run: a model that cannot be reached is tried for longer. */
  isUnattended: boolean;
  /** To those who have had a mail from the user before. Others could have his customers written to in his name. */
  mailsCorrespondents: boolean;
  /** To whoever has written to the user, in answer to that mail. */
  answersMails: boolean;
  /** To anybody whom it comes across, but only with the files that its message names. */
  mailsFound: boolean;
  /** Memory, skills, experts, tasks and tools may change by it. */
  learns: boolean;
  /** Also those that the user has switched off: calling one switches it on. */
  callsAnySkill: boolean;
  /** Its message is the user's own: whom it names, he has named, and the memory learns from it. */
  speaksForUser: boolean;
  /** Whoever gets the answer may know what the user has said elsewhere. Without it the run has a stranger's few tools. */
  hearsMemory: boolean;
  /** The user's mail and his other chats: in a group everybody reads the answer. */
  readsMails: boolean;
  /** The answer is read in the program's window, with its sources, files and drawings; elsewhere as text alone. */
  isShown: boolean;
}

const USER: RunRights = {
  hasTools: true,
  word: "asked",
  isUnattended: false,
  mailsCorrespondents: true,
  answersMails: false,
  mailsFound: false,
  learns: true,
  callsAnySkill: true,
  speaksForUser: true,
  hearsMemory: true,
  readsMails: true,
  isShown: true,
};
const UNASKED: Partial<RunRights> = { word: "given" };
const UNATTENDED: Partial<RunRights> = { word: "refused", isUnattended: true, isShown: false };
/** Whom the user has let into a channel. */
const KNOWN: RunRights = {
  ...USER,
  ...UNATTENDED,
  mailsCorrespondents: false,
  callsAnySkill: false,
  speaksForUser: false,
};
const STRANGER: RunRights = { ...KNOWN, learns: false, hearsMemory: false, readsMails: false };

/** The mode is the user's, for what he begins himself. */
export function rightsOf(origin: RunOrigin = { kind: "user" }, mode: PermissionMode = "smart"): RunRights {
  switch (origin.kind) {
    case "user":
      return mode === "autonomous" ? { ...USER, ...UNASKED } : USER;
    case "editor":
      return { ...USER, isShown: false };
    case "task":
      return {
        ...USER,
        ...UNATTENDED,
        mailsCorrespondents: false,
        mailsFound: origin.mailsFound,
        learns: false,
        speaksForUser: origin.author === "user",
      };
    case "channel": {
      const { speaker, isInGroup = false } = origin;
      if (speaker === "stranger") return STRANGER;
      if (speaker === "known") return { ...KNOWN, readsMails: !isInGroup };
      return isInGroup
        ? { ...KNOWN, readsMails: false, speaksForUser: true }
        : { ...USER, ...UNATTENDED, answersMails: true };
    }
    case "screen":
      return { ...USER, ...UNASKED, isShown: false };
    case "visitor":
      return STRANGER;
    case "others":
      return { ...STRANGER, isUnattended: false, isShown: true };
    case "campaign":
      return { ...USER, ...UNASKED, callsAnySkill: false, speaksForUser: false };
    case "asker":
      return { ...STRANGER, hasTools: false };
  }
}

/** Of a stored message. Older versions wrote two flags. */
export function originOf({ origin, isFromOthers, isFromStranger }: ChatUserMessage): RunOrigin | undefined {
  return origin ?? (isFromOthers || isFromStranger ? { kind: "others" } : undefined);
}
