/*
 * Answers for the balance and the usage log of a hosted key, found by the bearer token in the
 * request. It reads the wallets that the shared state holds, so a payment or a change made by a
 * test shows in the next answer. It also makes sample log lines.
 */
import type { CloudState, Wallet } from "./cloudState.ts";
import { Reply, type StandIn } from "./StandIn.ts";

/** The balance and the calls of each hosted key. */
export function serveTokens(service: StandIn, state: CloudState): void {
  const forKey = (path: string, answer: (wallet: Wallet) => object) =>
    service.route("GET", path, { headers: ["Authorization"] }, ({ headers }) => {
      // A missing or differently formed header leaves an empty key; a key without a wallet is
      // answered with 401.
      const wallet = state.wallets.get(/^Bearer (.+)$/.exec(headers.authorization ?? "")?.[1] ?? "");
      return wallet ? answer(wallet) : new Reply(401);
    });
  forKey("/api/usage/token/", ({ granted, used, expiresAt }) => ({
    code: true,
    data: {
      name: "default",
      total_available: granted - used,
      total_granted: granted,
      total_used: used,
      expires_at: expiresAt,
      unlimited_quota: false,
    },
  }));
  forKey("/api/log/token", ({ calls }) => ({ success: true, data: calls }));
}

/** As many lines of the usage log, the newest first. */
export function someCalls(count: number, models: string[]): object[] {
  // Everything but the times follows from the index, so runs can be compared. Calls lie 617
  // seconds apart, which spreads 500 of them over about three and a half days. The remainders
  // scatter the amounts within bounds: index 4 gives 31,676, of which 7,676 remain, so the quota
  // is 8,576.
  const now = Math.floor(Date.now() / 1000);
  return Array.from({ length: count }, (_, index) => ({
    id: count - index,
    created_at: now - index * 617,
    model_name: models[index % models.length],
    quota: 900 + ((index * 7919) % 24_000),
    prompt_tokens: 2000 + ((index * 4973) % 60_000),
    completion_tokens: 80 + ((index * 389) % 2400),
    use_time: 4,
    other: JSON.stringify({ cache_tokens: (index % 3) * 1024 }),
  }));
}
