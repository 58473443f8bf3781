import { useRef, useState } from "react";
import type { NextStepOption } from "../../broadcast/summaries/nextSteps.ts";
import { resolveChoiceIndex } from "../../broadcast/summaries/summaries.ts";
import { extractChoiceNumber, isCloseChoiceUtterance } from "./choices.ts";

/** What the last answer offers to do next, until another task begins or the user wants none of it. */
export function useNextSteps(choose: (option: NextStepOption) => void) {
  const [options, setOptions] = useState<readonly NextStepOption[]>([]);
  /** An utterance can come before the next drawing. */
  const latest = useRef(options);

  const offer = (offered: readonly NextStepOption[]) => {
    latest.current = offered;
    setOptions(offered);
  };

  /** Whether the utterance is nothing but a choice. */
  const hear = (text: string): boolean => {
    const number = extractChoiceNumber(text);
    const option = latest.current.find(({ index }) => index === number);
    if (option) choose(option);
    else if (latest.current.length > 0 && isCloseChoiceUtterance(text)) offer([]);
    else return false;
    return true;
  };

  /** The option that a longer request means, in its words. */
  const findTask = async (request: string): Promise<string | undefined> => {
    const offered = latest.current;
    const index = await resolveChoiceIndex(request, offered);
    return offered.find((option) => option.index === index)?.label;
  };

  return { options, offer, hear, findTask };
}
