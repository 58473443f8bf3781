import { SKILL_KEY_SECRET } from "../../shared/api/account.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { textOf } from "../../shared/looseValues.ts";
import { format, getI18n } from "../shell/i18n/language.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { API_CONFIG, askAccountService, authHeaders, type Credentials } from "./accountClient.ts";
import { accountSecrets } from "./accountSecrets.ts";
import { isSignedInAs } from "./authStore.ts";

const log = createLogger("SkillKey");

/** Holds the account code for which the skill key was fetched. */
const OWNER_SECRET = "account:skill-key-owner";

type Account = Credentials & { accountCode: string };

interface SkillKeySync {
  /** Whether a new key was fetched and stored. */
  synced: boolean;
  /** The key that is stored now; null when there is none. */
  skillKey: string | null;
  /** Why a new key was fetched or not, for the log. */
  reason: string;
}

/** Skills and data services act and pay with the skill key. Makes sure that it is this account's. Never rejects. */
export async function syncSkillKeyOnLogin(account: Account): Promise<SkillKeySync> {
  log.info("sync", describe(account));
  try {
    return await synchronize(account);
  } catch (error) {
    log.error("同步异常:", error);
    return { synced: false, skillKey: null, reason: String(error) };
  }
}

async function synchronize(account: Account): Promise<SkillKeySync> {
  const texts = getI18n().shellExtras.skillKey;
  const { key, owner } = await readStored();
  if (key && owner === account.accountCode)
    return { synced: false, skillKey: key, reason: texts.reasonUpToDate };
  // Deletes the other account's key before the fetch, which may take long or bring nothing: one account must never act
  // and pay for another.
  if (key && owner && isSignedInAs(account)) await clearSkillKeyOnLogout();

  const fetched = await refreshSkillKey(account);
  if (fetched) {
    const reason = key ? texts.reasonAccountMismatchUpdated : texts.reasonCreated;
    return { synced: true, skillKey: fetched, reason };
  }
  if (!key || owner) return { synced: false, skillKey: null, reason: texts.reasonMissing };
  const reason = format(texts.reasonAccountMismatch, { old: texts.accountCodeNone });
  return { synced: false, skillKey: key, reason };
}

/** Fetches the key anew and stores it; null when none came, or the account is no longer signed in. */
export async function refreshSkillKey(account: Account): Promise<string | null> {
  const key = await fetchSkillKeyFromServer(account);
  if (!key || !isSignedInAs(account)) return null;
  // Both writes are queued at once, so that a sign-out meanwhile deletes both afterwards. The owner is written first:
  // if only the key were stored, the sign-in of another account would not delete it.
  await Promise.all([
    accountSecrets.set(OWNER_SECRET, account.accountCode),
    accountSecrets.set(SKILL_KEY_SECRET, key),
  ]);
  return key;
}

async function fetchSkillKeyFromServer(account: Account): Promise<string | null> {
  log.info("fetchSkillKeyFromServer called with:", describe(account));
  const answer = await askAccountService(API_CONFIG.skillKey, {
    query: { AccountCode: account.accountCode },
    headers: authHeaders(account),
  });
  const key = answer?.Result === true ? extractSkillKey(answer) : null;
  log.info("answered", { succeeded: answer?.Result === true, hasKey: key !== null });
  return key?.trim() ?? null;
}

/** The service has put the key in many places over time. */
export function extractSkillKey(answer: Record<string, unknown>): string | null {
  const inside = (data: unknown) =>
    isRecord(data) ? [data.SkillKey, data.skillKey, data.TAVO_API_KEY, data.tavoApiKey] : [];
  const { SkillKey, skillKey, Data, data } = answer;
  const places = [SkillKey, skillKey, ...inside(Data), ...inside(data), Data, data];
  return places.map(textOf).find((text) => text.trim() !== "") ?? null;
}

/** Whether the stored key is this account's. Fails when the secret store cannot be read. */
export async function getSkillKeyStatus(accountCode: string): Promise<{ matched: boolean }> {
  const { key, owner } = await readStored();
  return { matched: Boolean(key) && owner === accountCode };
}

export async function clearSkillKeyOnLogout(): Promise<void> {
  await Promise.all([accountSecrets.delete(SKILL_KEY_SECRET), accountSecrets.delete(OWNER_SECRET)]);
}

async function readStored() {
  const [key, owner] = await Promise.all([
    accountSecrets.get(SKILL_KEY_SECRET),
    accountSecrets.get(OWNER_SECRET),
  ]);
  return { key: key?.trim(), owner };
}

function describe({ accountCode, loginName, tokenValue }: Account) {
  return { accountCode, loginName, hasToken: tokenValue !== "" };
}
