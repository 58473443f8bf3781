import type { ChatUserMessage } from "./conversation.ts";
import type { RunOrigin } from "./RunOrigin.ts";
import type { PermissionMode } from "./run.ts";

/** What a run may do. Whoever decides something about a run asks this, never who began it. */
export interface RunRights {
  /** Without tools, the model answers from the messages alone. */
  hasTools: boolean;
  /**
   * What happens to a tool call that needs the user's approval. "asked": he is asked. "refused": nobody is there to
   * ask, so the call fails. "given": it runs without a question.
   */
  word: "asked" | "refused" | "given";
  /** Nobody watches the run. So a model that cannot be reached is tried for longer. */
  isUnattended: boolean;
  /**
   * May mail people whom the user has written to before. Runs that other people begin may not: they could make the
   * agent write to the user's customers in his name.
   */
  mailsCorrespondents: boolean;
  /** May mail people who have written to the user, in answer to their mail. */
  answersMails: boolean;
  /** May mail anybody whom it finds during the run, but only attach files that the scheduled task's text names. */
  mailsFound: boolean;
  /** The run may change the memory, skills, experts, tasks and tools. */
  learns: boolean;
  /** The run may also call skills that the user has switched off. Calling one switches it on. */
  callsAnySkill: boolean;
  /** The message is the user's own. So he himself has named the people in it, and the memory may learn from it. */
  speaksForUser: boolean;
  /**
   * Whoever gets the answer may learn what the user has said elsewhere. Without this right, the run has only the few
   * tools for strangers.
   */
  hearsMemory: boolean;
  /** May read the user's mail and his other chats. Runs in a group chat may not: everybody there reads the answer. */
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
/** The rights of somebody whom the user has let into a chat channel. */
const KNOWN: RunRights = {
  ...USER,
  ...UNATTENDED,
  mailsCorrespondents: false,
  callsAnySkill: false,
  speaksForUser: false,
};
const STRANGER: RunRights = { ...KNOWN, learns: false, hearsMemory: false, readsMails: false };

/** `mode` is the user's setting, and counts only for runs that he begins himself. */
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

/** Who began the run of a stored message. Older versions stored two flags for this. */
export function originOf({ origin, isFromOthers, isFromStranger }: ChatUserMessage): RunOrigin | undefined {
  return origin ?? (isFromOthers || isFromStranger ? { kind: "others" } : undefined);
}
