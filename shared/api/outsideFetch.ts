import { route } from "./route.ts";

export interface OutsideRequest {
  url: string;
  /** The HTTP method; GET when absent. */
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** How many milliseconds to wait for the answer's headers; 30,000 when absent. */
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
  /** The request may have reached the outside host, which may have done what it asks for. */
  isSent: boolean;
}

/** Sends a page's request to an outside host. The browser would not let the page read the answer by itself. */
export const fetchOutside = route<OutsideRequest, OutsideAnswer>("POST", "/http/fetch");
