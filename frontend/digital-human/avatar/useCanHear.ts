import { useEffect, useState } from "react";
import { hasSpeechService, readSpeechKey } from "../../voice/speech/speechGateway.ts";

/** Whether the user can speak to the avatar. Otherwise he can only type. */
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
