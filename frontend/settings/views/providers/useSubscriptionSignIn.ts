import { useEffect, useState } from "react";
import { isSignedIn, signIn, signOut } from "../../providers/codexSubscription.ts";

/** The state of the ChatGPT sign-in, read whenever a view begins to need it. */
export function useSubscriptionSignIn(isNeeded: boolean) {
  const [isAuthenticated, setAuthenticated] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");

  useEffect(() => {
    if (!isNeeded) return;
    let isCurrent = true;
    setAuthenticated(false);
    setError("");
    setBusy(true);
    isSignedIn()
      .catch(() => false)
      .then((answer) => {
        if (!isCurrent) return;
        setAuthenticated(answer);
        setBusy(false);
      });
    return () => {
      isCurrent = false;
    };
  }, [isNeeded]);

  /** Answers whether the user is signed in after it. */
  const change = async (action: () => Promise<boolean>): Promise<boolean> => {
    setBusy(true);
    setError("");
    try {
      const answer = await action();
      setAuthenticated(answer);
      return answer;
    } catch (failure) {
      setError(failure instanceof Error ? failure.message : String(failure));
      return isAuthenticated;
    } finally {
      setBusy(false);
    }
  };

  return {
    isAuthenticated,
    isBusy,
    error,
    signIn: () => change(signIn),
    signOut: () => change(signOut),
  };
}

export type SubscriptionSignIn = ReturnType<typeof useSubscriptionSignIn>;
