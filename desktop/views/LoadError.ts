/** The numbers of common network errors. The browser tells only their names. */
const numbers: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_TIMED_OUT: -7,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_INVALID_URL: -300,
  ERR_DISALLOWED_URL_SCHEME: -301,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_EMPTY_RESPONSE: -324,
};
const ANY_FAILURE = -2;

export class LoadError extends Error {
  /** Such as "ERR_CONNECTION_REFUSED". */
  readonly code: string;
  readonly number: number;
  readonly url: string;

  /** `text` contains the browser's name for the failure, as in "net::ERR_CONNECTION_REFUSED". */
  constructor(text: string, url: string) {
    const code = text.match(/ERR_[A-Z\d_]+/)?.[0] ?? "ERR_FAILED";
    const number = numbers[code] ?? ANY_FAILURE;
    super(`${code} (${number}) loading '${url}'`);
    this.code = code;
    this.number = number;
    this.url = url;
  }
}
