const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 20;
const headersForAll = ["accept", "accept-language", "content-type", "user-agent"];

export interface OutsideRequest {
  method: string;
  headers: Headers;
  body: string | null;
  signal: AbortSignal;
}

/** Follows redirects like `fetch`, but calls `check` for every address before it is requested. */
export async function requestOutside(
  fetchFrom: typeof fetch,
  url: URL,
  request: OutsideRequest,
  check: (url: URL) => void,
  redirects = 0,
): Promise<Response> {
  check(url);
  const answer = await fetchFrom(url, { ...request, redirect: "manual" });
  const location = REDIRECTS.includes(answer.status) && answer.headers.get("location");
  if (!location) return answer;
  await answer.body?.cancel();
  if (redirects === MAX_REDIRECTS) throw new Error(`重定向超过 ${MAX_REDIRECTS} 次`);
  const next = new URL(location, url);
  if (!/^https?:$/.test(next.protocol)) throw new Error(`不支持的协议: ${next.protocol}`);
  return requestOutside(
    fetchFrom,
    next,
    following(request, answer.status, isSameSite(url, next)),
    check,
    redirects + 1,
  );
}

/** Whether a redirect stays at the same site. Going from http to https counts as staying. */
function isSameSite({ origin }: URL, next: URL): boolean {
  return next.origin === origin || next.origin === origin.replace("http:", "https:");
}

function following(request: OutsideRequest, status: number, staysAtSite: boolean): OutsideRequest {
  const headers = new Headers(request.headers);
  // On the way to another site, drops the caller's own headers: any of them can hold a key for the first site.
  if (!staysAtSite)
    for (const name of [...headers.keys()]) if (!headersForAll.includes(name)) headers.delete(name);
  const becomesGet = status === 303 || (status < 303 && request.method === "POST");
  if (!becomesGet) return { ...request, headers };
  headers.delete("content-type");
  return { ...request, headers, method: "GET", body: null };
}
