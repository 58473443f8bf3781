/*
 * Fetches an archive for the page and hands it over as base64 with its content type. The address
 * is checked before any request goes out, and the status before the body is read.
 */
import { MAX_ARCHIVE_SIZE } from "../../shared/api/skills.ts";
import { ApiFailure, failingAs } from "../api/ApiFailure.ts";
import { defaultHeaders } from "../network/fetchOutside.ts";
import { readBody } from "../network/readBody.ts";

const TIMEOUT_MS = 120_000;

/**
 * Downloads a skill package from one of the `sources`. A source may redirect the request to another host, where it
 * stores its files.
 */
export async function downloadPackage(url: unknown, sources: string[], fetchFrom: typeof fetch) {
  if (typeof url !== "string" || url === "") throw new ApiFailure("INVALID_PARAMS", "url is required");
  const address = URL.parse(url);
  // Compares scheme, host and port, but not the path. An address that cannot be parsed is null and
  // so matches no source.
  const isAllowed = sources.some((source) => new URL(source).origin === address?.origin);
  if (!address || !/^https?:$/.test(address.protocol) || !isAllowed) {
    throw new ApiFailure("INVALID_PARAMS", "url must lead to one of the skill sources");
  }
  const download = async () => {
    const answer = await fetchFrom(address.href, {
      headers: { ...defaultHeaders, Accept: "application/zip,application/octet-stream,*/*" },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (!answer.ok) {
      // The body of a failed answer is not read, so it is cancelled to free its connection.
      await answer.body?.cancel();
      throw new ApiFailure("DOWNLOAD_FAILED", `Server responded ${answer.status}`, 502);
    }
    const bytes = await readBody(
      answer,
      MAX_ARCHIVE_SIZE,
      `Archive exceeds ${MAX_ARCHIVE_SIZE / 2 ** 20}MB limit`,
    );
    return {
      base64: bytes.toString("base64"),
      contentType: answer.headers.get("content-type") ?? "application/zip",
    };
  };
  return failingAs("DOWNLOAD_ERROR", download, 502);
}
