import { fetchOutside, type OutsideAnswer, type OutsideRequest } from "../../../shared/api/outsideFetch.ts";
import { fetchEnvelope, hostNameFor } from "../api/localApi.ts";
import { fromBase64 } from "../base64.ts";

type TextFetchOptions = Pick<OutsideRequest, "method" | "headers" | "body" | "timeout">;

/** Returns the answer of an outside server. Throws for any status other than 2xx. */
export async function fetchUrlText(
  url: string,
  options: TextFetchOptions = {},
): Promise<Pick<OutsideAnswer, "status" | "headers" | "body">> {
  const { status, headers, body } = await askOutside({ method: "GET", ...options, url });
  return { status, headers, body };
}

export async function fetchUrlJson<Answer>(url: string, options?: TextFetchOptions): Promise<Answer> {
  return JSON.parse((await fetchUrlText(url, options)).body);
}

export async function fetchUrlBytes(
  url: string,
  timeout = 30_000,
): Promise<{ data: Uint8Array<ArrayBuffer>; contentType: string }> {
  const { body, headers } = await askOutside({ url, method: "GET", timeout, responseType: "base64" });
  return {
    data: fromBase64(body),
    contentType: headers["content-type"] ?? "application/octet-stream",
  };
}

async function askOutside(request: OutsideRequest): Promise<OutsideAnswer> {
  const { method, path } = fetchOutside;
  const envelope = await fetchEnvelope<OutsideAnswer>(
    method,
    path,
    request,
    undefined,
    hostNameFor(request.url),
  );
  if (envelope.success !== true) throw new Error(envelope.error?.message || "Fetch failed");
  if (!envelope.data.ok) throw new Error(`Server responded ${envelope.data.status}`);
  return envelope.data;
}
