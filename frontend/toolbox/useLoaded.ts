import { useCallback, useEffect, useState } from "react";
import { failureText } from "../shell/toasts/showFailure.ts";

/** Gives the result of `load`. Loads again when another function is passed, and drops an answer of the earlier one. */
export function useLoaded<Value>(load: () => Promise<Value>) {
  const [attempt, setAttempt] = useState(0);
  const [result, setResult] = useState<{ value?: Value; error?: string }>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: a further attempt loads again
  useEffect(() => {
    let isCurrent = true;
    setResult(({ value }) => ({ value }));
    load().then(
      (value) => isCurrent && setResult({ value }),
      (error) => isCurrent && setResult({ error: failureText(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [load, attempt]);
  return { ...result, reload: useCallback(() => setAttempt((count) => count + 1), []) };
}
