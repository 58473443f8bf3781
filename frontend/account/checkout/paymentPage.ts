import { serviceAddress } from "../../shell/services.ts";

/** Nothing where this installation has no payment page. */
export function paymentOrigin(): string | undefined {
  return URL.parse(serviceAddress("payment") ?? "")?.origin;
}

/** A new nonce gets past every cache. */
export function buildModelPaymentUrl(loginName: string, webCode: string, nonce: number): string | undefined {
  return serviceAddress(
    "payment",
    `?${new URLSearchParams({ account: loginName, webCode, t: String(nonce) })}`,
  );
}

/** Opens the connection ahead, so that the page's first load is short. Returns what takes the hints out again. */
export function preconnectToPaymentPage(): () => void {
  const href = paymentOrigin();
  const relations = href ? ["dns-prefetch", "preconnect"] : [];
  const hints = relations.map((rel) => Object.assign(document.createElement("link"), { rel, href }));
  document.head.append(...hints);
  return () => {
    for (const hint of hints) hint.remove();
  };
}
