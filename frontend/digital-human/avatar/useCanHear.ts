import { useEffect, useState } from "react";
import { hasSpeechService, readSpeechKey } from "../../voice/speech/speechGateway.ts";

/** Whether the figure can be spoken to; otherwise it has only a box to type in. */
export function useCanHear(): boolean {
  const [canHear, setCanHear] = useState(false);
  useEffect(() => {
    if (!hasSpeechService()) return;
    readSpeechKey().then(
      (key) => setCanHear(Boolean(key)),
      () => {},
    );
  }, []);
  return canHear;
}
