import { fetchUrlJson } from "../shell/desktopBridge/outsideFetch.ts";

const RELEASE_PAGE = /https:\/\/github\.com\/([^/\s]+)\/([^/\s]+)\/releases\/tag\/([^\s)]+)/;
const RELEASE_API = "https://api.github.com";

/** Replaces release notes that are little more than a link to a release page with that page's text. Never rejects. */
export async function enrichReleaseNotes(
  rawNotes: string,
  ask: typeof fetchUrlJson<{ body?: string }> = fetchUrlJson,
): Promise<{ notes: string; url: string }> {
  const [url, owner, repository, tag] = RELEASE_PAGE.exec(rawNotes) ?? [];
  if (!url) return { notes: rawNotes, url: "" };
  const remainder = rawNotes
    .replace(url, "")
    .replace(/^See\s*/i, "")
    .trim();
  if (remainder.length > 20) return { notes: rawNotes, url };
  const body = await ask(`${RELEASE_API}/repos/${owner}/${repository}/releases/tags/${tag}`, {
    headers: { Accept: "application/vnd.github.v3+json" },
  })
    .then((release) => release.body?.trim() ?? "")
    .catch(() => "");
  return { notes: body.length > remainder.length + 10 ? body : rawNotes, url };
}
