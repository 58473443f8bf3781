import type { AssistantMessage, ToolCallPart, ToolResultMessage } from "../models/types.ts";
import { holdsWrittenCall, leavesWorkUndone } from "./leavesWorkUndone.ts";
import type { Standstill } from "./Standstill.ts";
import type { SteeringInbox } from "./SteeringInbox.ts";
import { errorResult, toolResultMessage } from "./Tool.ts";
import { type CallFlaws, NOT_RUN } from "./ToolRunner.ts";

const NO_CALL =
  "[Automatic note, not from the user: your message has called no tool, so nothing follows it. Go on with what the user has asked for, with real calls and not as text. If you need not or cannot, tell the user so in one sentence]";

/** After this many answers in a row that were cut off inside a tool call, the turn ends: it would go on for ever. */
const MOST_CUT_ANSWERS = 3;

export interface TurnParts<Steered> {
  /** Asks the model and records its answer. If the request fails, the answer carries the error. */
  answer(): Promise<AssistantMessage>;
  runTool(call: ToolCallPart, flaws: CallFlaws): Promise<ToolResultMessage>;
  recordResult(result: ToolResultMessage): Promise<void>;
  inbox: SteeringInbox<Steered>;
  recordSteered(message: Steered): Promise<void>;
  hasTools: boolean;
  /** Asks the model to go on after its answer. The user sees what it adds below that answer. */
  remind(note: string): Promise<void>;
  standstill: Standstill;
  /** Ends the turn. In place of an answer, the user reads a text that explains this reason. */
  giveUp(reason: "models.stuck" | "models.noTools"): void;
  signal: AbortSignal;
}

/**
 * Runs the model and its tools until an answer calls no tool and no message of the user waits, or until the model is
 * stuck.
 */
export async function runTurn<Steered>(turn: TurnParts<Steered>): Promise<void> {
  const { inbox, signal } = turn;
  let cutAnswers = 0;
  let isReminded = false;
  let hasWorked = false;
  for (;;) {
    const answer = await turn.answer();
    const calls = answer.content.filter((part) => part.type === "toolCall");
    hasWorked ||= calls.length > 0;
    const cutCall = answer.stopReason === "length" ? calls.at(-1) : undefined;
    cutAnswers = cutCall ? cutAnswers + 1 : 0;
    const echoes = echoesIn(calls);
    for (const call of calls) {
      await turn.recordResult(
        signal.aborted
          ? toolResultMessage(call, errorResult(NOT_RUN))
          : await turn.runTool(call, { isCut: call === cutCall, isEcho: echoes.has(call) }),
      );
    }
    if (signal.aborted) {
      // The turn was stopped, so nobody answers the messages that the user has added to it. Once recorded, they reach
      // the model with the next prompt.
      for (const message of inbox.close()) await turn.recordSteered(message);
      return;
    }
    const isStuck = turn.standstill.isFinal;
    const finished = isStuck || calls.length === 0 || cutAnswers === MOST_CUT_ANSWERS;
    if (finished && turn.hasTools && !isReminded && leavesWorkUndone(answer, hasWorked)) {
      isReminded = true;
      await turn.remind(NO_CALL);
    } else if (finished && inbox.closeIfEmpty()) {
      if (isStuck) turn.giveUp("models.stuck");
      else if (isReminded && !hasWorked && holdsWrittenCall(answer)) turn.giveUp("models.noTools");
      return;
    }
    for (const message of inbox.take()) await turn.recordSteered(message);
  }
}

/** Finds the calls that an answer repeats, one by one or as a whole series: some models write everything twice. */
function echoesIn(calls: ToolCallPart[]): Set<ToolCallPart> {
  const said = calls.map(({ name, arguments: input }) => JSON.stringify([name, input]));
  const numbers = said.map((each) => said.indexOf(each));
  const echoes = new Set<ToolCallPart>();
  for (let start = 1; start < calls.length; start++) {
    for (let size = 1; size <= start; size++) {
      const isEcho = `${numbers.slice(start - size, start)}` === `${numbers.slice(start, start + size)}`;
      if (isEcho) for (const call of calls.slice(start, start + size)) echoes.add(call);
    }
  }
  return echoes;
}
