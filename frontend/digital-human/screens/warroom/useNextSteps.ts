import { useRef, useState } from "react";
import type { NextStepOption } from "../../broadcast/summaries/nextSteps.ts";
import { resolveChoiceIndex } from "../../broadcast/summaries/summaries.ts";
import { extractChoiceNumber, isCloseChoiceUtterance } from "./choices.ts";

/** The next steps that the last answer offers. They are offered until another task begins or the user declines them. */
export function useNextSteps(choose: (option: NextStepOption) => void) {
  const [options, setOptions] = useState<readonly NextStepOption[]>([]);
  /** The same options in a ref, because an utterance can come before React has rendered again. */
  const latest = useRef(options);

  const offer = (offered: readonly NextStepOption[]) => {
    latest.current = offered;
    setOptions(offered);
  };

  /** Handles an utterance that only chooses an option or declines them all. Returns false for any other utterance. */
  const hear = (text: string): boolean => {
    const number = extractChoiceNumber(text);
    const option = latest.current.find(({ index }) => index === number);
    if (option) choose(option);
    else if (latest.current.length > 0 && isCloseChoiceUtterance(text)) offer([]);
    else return false;
    return true;
  };

  /** The text of the offered next step to which a longer request refers, if there is one. */
  const findTask = async (request: string): Promise<string | undefined> => {
    const offered = latest.current;
    const index = await resolveChoiceIndex(request, offered);
    return offered.find((option) => option.index === index)?.label;
  };

  return { options, offer, hear, findTask };
}
