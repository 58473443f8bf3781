const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 20;

export interface OutsideRequest {
  method: string;
  headers: Headers;
  body: string | null;
  signal: AbortSignal;
}

/** As `fetch` does it, but every address on the way is checked before it is asked. */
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
    following(request, answer.status, next.origin === url.origin),
    check,
    redirects + 1,
  );
}

function following(request: OutsideRequest, status: number, isSameSite: boolean): OutsideRequest {
  const headers = new Headers(request.headers);
  // They were meant for the first site alone.
  if (!isSameSite)
    for (const name of ["authorization", "cookie", "proxy-authorization"]) headers.delete(name);
  const becomesGet = status === 303 || (status < 303 && request.method === "POST");
  if (!becomesGet) return { ...request, headers };
  headers.delete("content-type");
  return { ...request, headers, method: "GET", body: null };
}
