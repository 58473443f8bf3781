import { create } from "zustand";
import { KEYRING_OPENED_EVENT } from "../../shared/api/secrets.ts";
import type { CloudServiceAccess } from "../../shared/run.ts";
import { pageStorage } from "../conversations/storage/pageStorage.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { serviceAddress } from "../shell/services.ts";
import { accountSecrets, TOKEN_SECRET } from "./accountSecrets.ts";

const log = createLogger("Auth");

const STORAGE_KEY = "tavo-auth";
const STORAGE_VERSION = 1;

export interface AuthUser {
  loginName: string;
  accountName: string;
  /** Requests for the skill key and the experts name the account by this code. */
  accountCode: string;
  /** The sign-in token. Empty when the secret store has lost it or cannot be read. */
  tokenValue: string;
  /** The code of the account's sales representative. */
  webCode?: string;
  /** Set only after a sign-in with the phone number. */
  phone?: string;
  /** Requests for the hosted models name the account by this code. */
  mainAccountCode: string;
  /** This and `kbStatus` hold the service's own words, such as "未开通". */
  digitalHumanStatus: string;
  kbStatus: string;
}

interface AuthState {
  isLoggedIn: boolean;
  /**
   * A new object after every change. The page isn't reloaded when a sign-in expires, so code that holds an account's
   * data has to watch `user`.
   */
  user: AuthUser | null;
  /** Why the service ended the sign-in; null after every other sign-out. */
  kickMessage: string | null;
  /**
   * Set while the secret store cannot be read, for instance because the keyring is locked. The sign-in may well be
   * valid, so it is neither checked nor ended.
   */
  isTokenUnreadable: boolean;
}

const signedOut: AuthState = { isLoggedIn: false, user: null, kickMessage: null, isTokenUnreadable: false };

/** Signed out until `signInRestored` has read the token: a user without a token would count as expired. */
export const useAuthStore = create<AuthState>(() => signedOut);

let restoring: Promise<void> | undefined;

/** Settles once the store holds the sign-in that the last start had saved. Never rejects. */
export function signInRestored(): Promise<void> {
  if (!restoring) {
    restoring = restore();
    realtimeClient.on(KEYRING_OPENED_EVENT, () => {
      restoring = restoring?.then(restore);
    });
  }
  return restoring;
}

async function restore(): Promise<void> {
  const stored = readStoredUser();
  if (!stored) return;
  let tokenValue = "";
  let isTokenUnreadable = false;
  try {
    tokenValue = (await accountSecrets.get(TOKEN_SECRET)) ?? "";
  } catch (error) {
    log.warn("The sign-in token could not be read", error);
    isTokenUnreadable = true;
  }
  const current = useAuthStore.getState();
  if (current.user && !current.isTokenUnreadable) return;
  useAuthStore.setState({ isLoggedIn: true, user: { ...stored, tokenValue }, isTokenUnreadable });
}

/** Saves the token before it sets `user`, since the page may reload as soon as it sees the new user. */
export async function beginSignIn(user: AuthUser): Promise<void> {
  await accountSecrets
    .set(TOKEN_SECRET, user.tokenValue)
    .catch((error) => log.warn("The sign-in token could not be saved", error));
  storeUser(user);
  useAuthStore.setState({ ...signedOut, isLoggedIn: true, user });
}

/** Clears `user` at once. The promise settles when the token has been deleted too. */
export function endSignIn(kickMessage: string | null): Promise<void> {
  pageStorage.removeItem(STORAGE_KEY);
  useAuthStore.setState({ ...signedOut, kickMessage });
  return accountSecrets.delete(TOKEN_SECRET);
}

export function setWebCode(webCode: string): void {
  const { user } = useAuthStore.getState();
  if (!user) return;
  const changed = { ...user, webCode };
  storeUser(changed);
  useAuthStore.setState({ user: changed });
}

/** Whether `user` is still signed in. If not, an answer that was requested for him must be dropped. */
export function isSignedInAs(user: Pick<AuthUser, "loginName" | "tokenValue"> | null): boolean {
  const current = useAuthStore.getState().user;
  return current?.loginName === user?.loginName && current?.tokenValue === user?.tokenValue;
}

/** What the host needs to call the account service for the user; undefined while nobody is signed in. */
export function cloudAccess(): CloudServiceAccess | undefined {
  const { user } = useAuthStore.getState();
  const baseUrl = serviceAddress("account");
  if (!baseUrl || !user?.tokenValue) return undefined;
  return { baseUrl, tokenValue: user.tokenValue, loginName: user.loginName };
}

function storeUser({ tokenValue: _, ...user }: AuthUser): void {
  pageStorage.setItem(STORAGE_KEY, JSON.stringify({ state: { user }, version: STORAGE_VERSION }));
}

function readStoredUser(): Omit<AuthUser, "tokenValue"> | undefined {
  try {
    const { state, version } = JSON.parse(pageStorage.getItem(STORAGE_KEY) ?? "{}");
    return version === STORAGE_VERSION && typeof state.user.loginName === "string" ? state.user : undefined;
  } catch {
    return undefined;
  }
}
