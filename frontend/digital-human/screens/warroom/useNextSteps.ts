import { useRef, useState } from "react";
import type { NextStepOption } from "../../broadcast/summaries/nextSteps.ts";
import { resolveChoiceIndex } from "../../broadcast/summaries/summaries.ts";
import { isInterruptUtterance } from "../../requests/utterances.ts";
import { extractChoiceNumber, isCloseChoiceUtterance } from "./choices.ts";

interface ChoiceHandlers {
  /** Begins a task, with which the offer ends. */
  choose: (option: NextStepOption) => void;
  /** It was no choice after all. */
  request: (text: string) => void;
}

/** What the last answer offers to do next, until the user chooses or wants something else. */
export function useNextSteps(handlers: ChoiceHandlers) {
  const [options, setOptions] = useState<readonly NextStepOption[]>([]);
  /** An utterance can come before the next drawing. */
  const latest = useRef(options);
  /** Changes with each offer and each utterance, so that a late answer of the model is dropped. */
  const turn = useRef({});

  const offer = (offered: readonly NextStepOption[]) => {
    turn.current = {};
    latest.current = offered;
    setOptions(offered);
  };

  /** Whether the utterance was about the choice. */
  const hear = (text: string): boolean => {
    if (latest.current.length === 0 || isInterruptUtterance(text)) return false;
    const number = extractChoiceNumber(text);
    const option = latest.current.find(({ index }) => index === number);
    if (isCloseChoiceUtterance(text)) offer([]);
    else if (option) handlers.choose(option);
    else void resolve(text);
    return true;
  };

  const resolve = async (text: string) => {
    const current = {};
    const offered = latest.current;
    turn.current = current;
    const index = await resolveChoiceIndex(text, offered);
    if (turn.current !== current) return;
    const option = offered.find((each) => each.index === index);
    if (option) return handlers.choose(option);
    offer([]);
    handlers.request(text);
  };

  return { options, offer, hear };
}
