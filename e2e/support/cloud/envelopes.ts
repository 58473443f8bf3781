/*
 * Gives answers their common envelope and puts the sign-in check in front of handlers. A wrapped
 * handler receives the account found by login name, and only while the request carries that
 * account's current token.
 */
import type { CloudAccount, CloudState } from "./cloudState.ts";
import type { ServiceRequest } from "./StandIn.ts";

export const CREDENTIALS = ["TokenValue", "LoginName"];

export const success = (Data: unknown = null) => ({ Result: true, Data, MessageText: "" });
export const failure = (MessageText: string) => ({ Result: false, Data: null, MessageText });

type AccountHandler = (account: CloudAccount, request: ServiceRequest) => object;

/** Makes a handler for signed-in users, whose credentials stand at `place` in the request. */
export function signedIn(state: CloudState, place: "query" | "body" | "headers", handler: AccountHandler) {
  return (request: ServiceRequest) => {
    // Node lists header names in lower case. A missing header becomes the text "undefined", which
    // then fails the comparisons below instead of throwing.
    const [token, loginName] = CREDENTIALS.map((name) =>
      // Node gives a header's bytes as characters.
      place === "headers"
        ? Buffer.from(String(request.headers[name.toLowerCase()]), "latin1").toString()
        : request[place][name],
    );
    const account = state.accounts.find((known) => known.loginName === loginName);
    if (!account?.token) return failure("登录已过期");
    // An account holds one token, so after a second sign-in the first device lands in this
    // failure.
    return account.token === token ? handler(account, request) : failure("鉴权失效，该账号已在其他设备登录");
  };
}
