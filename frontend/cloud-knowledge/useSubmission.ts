import { useEffect, useRef, useState } from "react";

/**
 * For a dialog that has work to do before it closes. If `work` resolves with an error message, the dialog stays open
 * and shows it.
 */
export function useSubmission(onDone: () => void) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  const submit = async (work: () => Promise<string | undefined>) => {
    setError(undefined);
    setBusy(true);
    const failure = await work();
    // The user has already closed this dialog. `onDone` would close the one that he may have opened since.
    if (!isShown.current) return;
    setBusy(false);
    if (failure === undefined) onDone();
    else setError(failure);
  };
  return { isBusy, error, setError, submit };
}
