import { useEffect, useRef, useState } from "react";

/** For what a dialog does before it can close. It stays open with the words in which `work` tells a failure. */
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
    // The user has closed it, and may have opened the next.
    if (!isShown.current) return;
    setBusy(false);
    if (failure === undefined) onDone();
    else setError(failure);
  };
  return { isBusy, error, setError, submit };
}
