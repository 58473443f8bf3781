import { serviceAddress } from "../../shell/services.ts";

/** Undefined if this installation has no payment page. */
export function paymentOrigin(): string | undefined {
  return URL.parse(serviceAddress("payment") ?? "")?.origin;
}

/** `nonce` makes each address new, so that no cache answers with an old page. */
export function buildModelPaymentUrl(loginName: string, webCode: string, nonce: number): string | undefined {
  return serviceAddress(
    "payment",
    `?${new URLSearchParams({ account: loginName, webCode, t: String(nonce) })}`,
  );
}

/**
 * Adds hints that make the browser connect to the payment page's server in advance, so that the page loads faster. The
 * returned function removes them.
 */
export function preconnectToPaymentPage(): () => void {
  const href = paymentOrigin();
  const relations = href ? ["dns-prefetch", "preconnect"] : [];
  const hints = relations.map((rel) => Object.assign(document.createElement("link"), { rel, href }));
  document.head.append(...hints);
  return () => {
    for (const hint of hints) hint.remove();
  };
}
