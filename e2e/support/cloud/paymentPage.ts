/*
 * Serves a checkout page and takes the payment that its button sends. The page learns the account
 * from a `payment-init` message, accepted only from `PAGE_ORIGIN`, and then posts that name to
 * `/pay`, which credits the account through `state.pay`. Leaving is reported to the parent window
 * by a message of its own.
 */
import { PAGE_ORIGIN } from "../../../shared/pages.ts";
import type { CloudState } from "./cloudState.ts";
import { Reply, type StandIn } from "./StandIn.ts";

/** It takes money only once the program has told it whose it is, and says nothing of a payment. */
const page = `<!doctype html><html lang="en"><meta charset="utf-8"><title>Payment</title>
<body style="font: 16px sans-serif; text-align: center; padding-top: 120px">
<h1>¥72.00</h1><p id="account"></p>
<button id="pay" disabled>Pay</button> <button id="leave">Leave</button>
<script>
  addEventListener("message", ({ origin, data }) => {
    if (origin !== "${PAGE_ORIGIN}" || data.type !== "payment-init") return;
    account.textContent = data.account;
    pay.disabled = false;
  });
  pay.onclick = () => fetch("/pay?account=" + encodeURIComponent(account.textContent), { method: "POST", credentials: "omit" });
  leave.onclick = () => parent.postMessage({ type: "payment-close" }, "*");
</script>`;

export const PAYMENT_PATH = "/checkout";

export function servePayments(service: StandIn, state: CloudState): void {
  service.route(
    "GET",
    PAYMENT_PATH,
    { query: ["account", "webCode", "t"] },
    () => new Reply(200, page, { "Content-Type": "text/html" }),
  );
  // Every request is a further top-up: 5,000,000 units, which at ¥7.20 per 500,000 are the ¥72.00
  // on the page. The account is found by its login name, so that is what the message must carry;
  // an unknown one gets 404 and changes nothing.
  service.route("POST", "/pay", { query: ["account"] }, ({ query }) => {
    const account = state.accounts.find(({ loginName }) => loginName === query.account);
    if (account) state.pay(account);
    return new Reply(account ? 204 : 404);
  });
}
