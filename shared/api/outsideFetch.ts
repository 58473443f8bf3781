import { route } from "./route.ts";

export interface OutsideRequest {
  url: string;
  /** GET when absent. */
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** Milliseconds until the answer's head must be there; 30,000 when absent. */
  timeout?: number;
  /** Asks for the body in Base64, for an answer that is no text. */
  responseType?: "base64";
}

/** The answer of the outside host, whatever its status. */
export interface OutsideAnswer {
  /** The status lies between 200 and 299. */
  ok: boolean;
  status: number;
  statusText: string;
  /** The headers by their names in lower case. */
  headers: Record<string, string>;
  body: string;
}

/** The `details` of a request to an outside host that has failed, unless it timed out. */
export interface OutsideFailure {
  /** The outside host may have the request, and may have done what it was asked for. */
  isSent: boolean;
}

/** Asks an outside host on behalf of a page, which the browser would not let read the answer. */
export const fetchOutside = route<OutsideRequest, OutsideAnswer>("POST", "/http/fetch");
