/*
 * Fetches the expert packages for the signed-in user or a guest, keeps them for a while, and
 * passes them on to the agent runtime. One list is kept in memory, tied to the user it was fetched
 * for. It is stored as a promise, so calls that overlap share one request. When a request fails,
 * its promise takes over the earlier list but counts as expired, so the next call tries again.
 */
import { syncAgents } from "../../../shared/api/subagents.ts";
import type { ExpertPackage } from "../../../shared/experts.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { authHeaders, expertListUrl, hasAccountService } from "../../account/accountClient.ts";
import { type AuthUser, signInRestored, useAuthStore } from "../../account/authStore.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { productEdition } from "../../shell/productEdition.ts";

const EXPERTS_CACHE_TTL_MS = 5 * 60_000;
const EXPERTS_FETCH_TIMEOUT_MS = 8000;

const log = createLogger("discovery");

interface CachedList {
  identity: string;
  experts: Promise<ExpertPackage[]>;
  expiresAt: number;
}

let cached: CachedList | undefined;

/**
 * The account's experts; for a guest, those for everybody. Never rejects: if the request fails, the same user's last
 * list is returned.
 */
export async function fetchExpertsWithCache(): Promise<ExpertPackage[]> {
  if (productEdition.isDomestic || !hasAccountService()) return [];
  await signInRestored();
  // Read only after the sign-in is restored; otherwise a returning user could be taken for a
  // guest.
  const { user } = useAuthStore.getState();
  // The token is part of the identity: a changed token alone makes the cached list unusable, even
  // as a fallback.
  const identity = [user?.loginName, user?.tokenValue, user?.accountCode].join("|");
  const before = cached?.identity === identity ? cached : undefined;
  if (before && before.expiresAt > Date.now()) return before.experts;
  const list: CachedList = {
    identity,
    expiresAt: Date.now() + EXPERTS_CACHE_TTL_MS,
    experts: fetchExperts(user).catch((error) => {
      log.warn("Failed to fetch expert list from API:", error);
      // Runs after `list` is assigned, since the catch callback is always asynchronous. The
      // earlier list is carried over, so it also survives several failures in a row.
      list.expiresAt = 0;
      return before?.experts ?? [];
    }),
  };
  cached = list;
  return list.experts;
}

async function fetchExperts(user: AuthUser | null): Promise<ExpertPackage[]> {
  const answer = await fetch(expertListUrl(user?.accountCode), {
    cache: "no-store",
    credentials: "omit",
    headers: user?.tokenValue ? authHeaders(user) : {},
    signal: AbortSignal.timeout(EXPERTS_FETCH_TIMEOUT_MS),
  });
  if (!answer.ok) throw new Error(`Server responded ${answer.status}`);
  const body: unknown = await answer.json();
  const records = isRecord(body) ? body.Data : body;
  // An answer without records is no failure: the empty list is cached for the full time, and
  // `syncAgents` is not called.
  if (!Array.isArray(records) || records.length === 0) return [];
  const { readExpert } = await import("../../../shared/skills/agentFile.ts");
  const experts = records.flatMap((record) => readExpert(record, "__builtin__") ?? []);
  // Of experts with the same name the last one wins, at the place of the first: a, b, a gives the
  // second a, then b.
  const agents = [...new Map(experts.map((expert) => [expert.name, expert])).values()];
  // Not awaited, so the caller gets its list without waiting for the sync, and a failed sync is
  // only logged.
  callRoute(syncAgents, { agents }).catch((error) =>
    log.warn("Failed to sync remote experts to the agent runtime:", error),
  );
  return agents;
}
