/*
 * Connects the payment monitor to React and to the account services. The effect starts one monitor
 * per user, whose callbacks turn its reads into the state that the hook returns. Each read goes
 * through `readSnapshot`, which fetches the model configuration, then the usage summary for its
 * key. The baseline lives in session storage, so a remounted component compares with the account
 * as it was before the payment.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { getTexts } from "../../shell/i18n/language.ts";
import { hostedServiceTexts } from "../../shell/i18n/texts/hostedService.ts";
import { type AuthUser, isSignedInAs } from "../authStore.ts";
import { enterpriseModelProvisioning } from "../hosted/EnterpriseModelProvisioningService.ts";
import { modelUsageService } from "../hosted/modelUsageService.ts";
import {
  type ModelAccountSnapshot,
  type ModelAccountUpdate,
  ModelAccountUpdateMonitor,
} from "./ModelAccountUpdateMonitor.ts";
import { ModelCheckoutBaselineStore } from "./ModelCheckoutBaselineStore.ts";

/**
 * The wait after an answer that is neither a configuration, a missing one nor a failure, such as a
 * demanded sign-in.
 */
const AFTER_REFUSED_SIGN_IN_MS = 15_000;

/** Watches the account for a payment while the component is mounted. */
export function useCheckoutWatch(user: AuthUser, onUpdated: (update: ModelAccountUpdate) => void) {
  const [isReady, setReady] = useState(false);
  const [error, setError] = useState("");
  const [requestedCheck, setRequestedCheck] = useState<"none" | "waiting" | "done">("none");
  const monitor = useRef<ModelAccountUpdateMonitor>(null);
  // Lets the effect call the newest `onUpdated` without depending on it. As a dependency, a new
  // function on each render would restart the monitor.
  const reportUpdate = useEffectEvent(onUpdated);

  useEffect(() => {
    const baselines = new ModelCheckoutBaselineStore(sessionStorage);
    const watch = new ModelAccountUpdateMonitor(() => readSnapshot(user), {
      onReady(baseline) {
        baselines.write(user, baseline);
        setReady(true);
      },
      onUpdated(update) {
        // The update has been found. If the old baseline stayed, the next checkout would report
        // the same payment again.
        baselines.clear(user);
        reportUpdate(update);
      },
      onError: (failure) =>
        setError((failure as Error).message || getTexts(hostedServiceTexts).refreshAccountFailed),
      onChecked() {
        setError("");
        // Only a check that the user asked for may end as "done". The monitor's own reads leave
        // "none" as it is, so `foundNothing` does not appear unasked.
        setRequestedCheck((state) => (state === "waiting" ? "done" : state));
      },
    });
    monitor.current = watch;
    // A stored baseline, if there is one, takes the place of the first read as the basis for
    // comparison.
    watch.start(baselines.read(user));
    return () => watch.stop();
  }, [user]);

  const checkNow = () => {
    setRequestedCheck("waiting");
    monitor.current?.checkNow();
  };
  return { isReady, error, foundNothing: requestedCheck === "done", checkNow };
}

async function readSnapshot(user: AuthUser): Promise<ModelAccountSnapshot> {
  const { sessionChangedReopen, sessionChangedRelogin } = getTexts(hostedServiceTexts);
  const assertSameAccount = () => {
    if (!isSignedInAs(user)) throw new Error(sessionChangedReopen);
  };
  assertSameAccount();
  const state = await enterpriseModelProvisioning.inspect();
  if (state.status === "not-provisioned") return { status: state.status };
  // The monitor takes `retryAfterMs` from the error to decide when to read again.
  if (state.status === "failed")
    throw Object.assign(new Error(state.message), { retryAfterMs: state.retryAfterMs });
  if (state.status !== "configured") {
    throw Object.assign(new Error(sessionChangedRelogin), { retryAfterMs: AFTER_REFUSED_SIGN_IN_MS });
  }
  const { totalGranted, expiresAt, unlimitedQuota } = await modelUsageService.getSummary(
    state.config.TokenKey,
  );
  // The sign-in may have changed during the two requests. Without this second check, another
  // account's figures could pass for a payment.
  assertSameAccount();
  return { status: "configured", totalGranted, expiresAt, unlimitedQuota };
}
