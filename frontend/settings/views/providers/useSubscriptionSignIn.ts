import { useEffect, useRef, useState } from "react";
import type { SignInCode } from "../../../../shared/api/models.ts";
import { isSignedIn, signedOutElsewhere, signIn, signOut } from "../../providers/codexSubscription.ts";

/** The state of the sign-in to the ChatGPT subscription. It is read from the host whenever `isNeeded` becomes true. */
export function useSubscriptionSignIn(isNeeded: boolean) {
  const [isAuthenticated, setAuthenticated] = useState(false);
  const [pending, setPending] = useState<"status" | "browser" | null>(null);
  const [error, setError] = useState("");
  const [code, setCode] = useState<SignInCode | null>(null);
  const latest = useRef(0);

  useEffect(() => {
    if (!isNeeded) return;
    const read = async () => {
      const mine = ++latest.current;
      setAuthenticated(false);
      setError("");
      setPending("status");
      const answer = await isSignedIn().catch(() => false);
      if (latest.current !== mine) return;
      setAuthenticated(answer);
      setPending(null);
    };
    void read();
    const stopListening = signedOutElsewhere.on(read);
    return () => {
      stopListening();
      latest.current++;
    };
  }, [isNeeded]);

  /**
   * Signs in or out. Resolves to whether the user is signed in afterwards. If another change begins meanwhile, this
   * one's result is ignored.
   */
  const change = async (action: () => Promise<boolean>): Promise<boolean> => {
    const mine = ++latest.current;
    setPending("browser");
    setError("");
    setCode(null);
    const outcome = await action().catch((failure: Error) => failure);
    if (latest.current !== mine) return false;
    setPending(null);
    setCode(null);
    if (outcome instanceof Error) setError(outcome.message);
    else setAuthenticated(outcome);
    return outcome === true;
  };

  return {
    isAuthenticated,
    pending,
    error,
    /** The code that the user has to type on the vendor's page; null if there is none. */
    code,
    /** Can be called again while a sign-in is pending: if the user has closed the browser page, it never answers. */
    signIn: () => change(() => signIn(setCode)),
    signOut: () => change(signOut),
  };
}

export type SubscriptionSignIn = ReturnType<typeof useSubscriptionSignIn>;
