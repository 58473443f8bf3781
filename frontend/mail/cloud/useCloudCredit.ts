import { useCallback, useEffect, useRef, useState } from "react";
import type { JovCredit } from "../../../shared/api/jov.ts";
import { useAuthStore } from "../../account/authStore.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { granted, jovMailClient } from "../api/jovMailClient.ts";

interface CreditState {
  /** Undefined until it has been loaded. */
  credit?: JovCredit;
  isRefreshing?: boolean;
  /** Why the credit could not be loaded the last time. */
  error?: string;
}

/** The cloud mail credit of the signed-in account. It is loaded when the view appears. */
export function useCloudCredit(): CreditState & { refresh: () => Promise<void> } {
  const token = useAuthStore(({ user }) => user?.tokenValue);
  const [state, setState] = useState<CreditState>({});
  const newest = useRef(0);

  const refresh = useCallback(async () => {
    const request = ++newest.current;
    setState(({ credit }) => ({ credit, isRefreshing: true }));
    const outcome = await jovMailClient
      .getCreditInfo()
      .then((answer) => ({ credit: granted(answer, getTexts(cloudMailTexts).common.retryLater) }))
      .catch((error) => ({ error: failureText(error) }));
    if (request === newest.current) setState(({ credit }) => ({ credit, ...outcome }));
  }, []);

  useEffect(() => {
    newest.current++;
    setState({});
    if (token !== undefined) void refresh();
  }, [token, refresh]);

  return { ...state, refresh };
}
