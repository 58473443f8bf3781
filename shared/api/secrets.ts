/**
 * Tells pages that the system's keyring was unlocked after the start. Secrets that could not be read before may be
 * readable now.
 */
export const KEYRING_OPENED_EVENT = "secrets:keyring-opened";
