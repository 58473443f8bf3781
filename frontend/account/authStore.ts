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
  /** The skill key and the experts go by it. */
  accountCode: string;
  /** Empty when the secret store has lost it or cannot be read. */
  tokenValue: string;
  /** The code of the account's sales representative. */
  webCode?: string;
  /** Only after a sign-in with it. */
  phone?: string;
  /** The hosted models go by it. */
  mainAccountCode: string;
  /** These two in the service's own words. */
  digitalHumanStatus: string;
  kbStatus: string;
}

interface AuthState {
  isLoggedIn: boolean;
  /** Replaced whole by every change. Nothing reloads the page when a sign-in expires: watch it. */
  user: AuthUser | null;
  /** Why the service ended the sign-in; null after every other sign-out. */
  kickMessage: string | null;
  /** The keyring is locked, say. The sign-in may well be valid, so it is neither checked nor ended. */
  isTokenUnreadable: boolean;
}

const signedOut: AuthState = { isLoggedIn: false, user: null, kickMessage: null, isTokenUnreadable: false };

/** Signed out until `signInRestored` has settled: a user without a token would count as expired. */
export const useAuthStore = create<AuthState>(() => signedOut);

let restoring: Promise<void> | undefined;

/** Settles once the sign-in of the last start is back in the store. Never fails. */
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

/** The token is saved first: the page may reload as soon as it sees the user. */
export async function beginSignIn(user: AuthUser): Promise<void> {
  await accountSecrets
    .set(TOKEN_SECRET, user.tokenValue)
    .catch((error) => log.warn("The sign-in token could not be saved", error));
  storeUser(user);
  useAuthStore.setState({ ...signedOut, isLoggedIn: true, user });
}

/** The user is gone at once; the answer settles when the token is too. */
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

/** Whether an answer that was asked for as `user` is still wanted. */
export function isSignedInAs(user: Pick<AuthUser, "loginName" | "tokenValue"> | null): boolean {
  const current = useAuthStore.getState().user;
  return current?.loginName === user?.loginName && current?.tokenValue === user?.tokenValue;
}

/** What the host needs to act for the account; nothing while nobody is signed in. */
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
