/** Tells pages that a keyring has opened after the start: what could not be read may be readable now. */
export const KEYRING_OPENED_EVENT = "secrets:keyring-opened";
