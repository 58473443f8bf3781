import { createHash, verify } from "node:crypto";
import { createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import validVersion from "semver/functions/valid.js";
import { isRecord } from "../../shared/isRecord.ts";

/** The latest version as the update feed describes it, signed by the maker. */
export interface Release {
  /** Checked by `parseVersion`, so it is safe to use as a folder's name. */
  version: string;
  file: string;
  size: number;
  sha256: string;
  releaseDate?: string;
  releaseName?: string;
  releaseNotes?: string;
}

export interface FeedOptions {
  /** The address of the web folder with the updates, without a slash at the end. */
  address: string;
  /** The maker's Ed25519 key in PEM format, with which updates are verified. */
  publicKey: string;
  platform: string;
  arch: string;
  fetch: typeof fetch;
  /** How long the server may send nothing before the request fails. */
  silenceLimitMs?: number;
}

const MAX_DESCRIPTION_BYTES = 1024 * 1024;

/** Returns the version without a leading "v", or undefined if the text isn't a version. */
export function parseVersion(text: unknown): string | undefined {
  return (typeof text === "string" && validVersion(text)) || undefined;
}

/** Reads updates from a web folder. The server isn't trusted: everything must be signed by the maker. */
export class UpdateFeed {
  readonly #options: FeedOptions;

  constructor(options: FeedOptions) {
    this.#options = options;
  }

  async latest(): Promise<Release> {
    const { platform, arch, publicKey } = this.#options;
    const name = `latest-${platform}-${arch}.json`;
    const [bytes, signature] = await Promise.all([this.#readSmall(name), this.#readSmall(`${name}.sig`)]);
    if (!verify(null, bytes, publicKey, signature)) throw new Error("The update's signature is not valid");
    const stated: unknown = JSON.parse(bytes.toString("utf8"));
    if (!isRecord(stated) || stated.platform !== platform || stated.arch !== arch) {
      throw new Error(`The update is not for ${platform}-${arch}`);
    }
    const { file, size, sha256 } = stated;
    const version = parseVersion(stated.version);
    if (!version || typeof file !== "string" || typeof size !== "number" || typeof sha256 !== "string") {
      throw new Error("The update's description is incomplete");
    }
    const text = (value: unknown) => (typeof value === "string" ? value : undefined);
    return {
      version,
      file,
      size,
      sha256: sha256.toLowerCase(),
      releaseDate: text(stated.releaseDate),
      releaseName: text(stated.releaseName),
      releaseNotes: text(stated.releaseNotes),
    };
  }

  /** Downloads the archive to `path`. Fails unless the file has exactly the size and hash that were signed. */
  async download(release: Release, path: string, onProgress: (downloaded: number) => void): Promise<void> {
    const hash = createHash("sha256");
    let downloaded = 0;
    await pipeline(
      this.#read(release.file, release.size),
      async function* (chunks) {
        for await (const chunk of chunks) {
          hash.update(chunk);
          downloaded += chunk.length;
          onProgress(downloaded);
          yield chunk;
        }
      },
      createWriteStream(path, { highWaterMark: 4 * 1024 * 1024 }),
    );
    if (downloaded !== release.size || hash.digest("hex") !== release.sha256) {
      throw new Error("The downloaded update is not the one that was signed");
    }
  }

  async #readSmall(name: string): Promise<Buffer> {
    const chunks: Uint8Array[] = [];
    for await (const chunk of this.#read(name, MAX_DESCRIPTION_BYTES)) chunks.push(chunk);
    return Buffer.concat(chunks);
  }

  async *#read(name: string, maxBytes: number): AsyncGenerator<Uint8Array> {
    const { address, fetch, silenceLimitMs = 60_000 } = this.#options;
    const request = new AbortController();
    const silence = setTimeout(
      () => request.abort(new Error("The update feed has stopped answering")),
      silenceLimitMs,
    );
    try {
      const answer = await fetch(`${address}/${encodeURIComponent(name)}`, {
        signal: request.signal,
        // Some servers would declare the archive's gzip format as `Content-Encoding`, and `fetch` would then unpack it.
        headers: { "Accept-Encoding": "identity", "Cache-Control": "no-cache" },
      });
      if (!answer.ok) throw new Error(`The update feed answered ${answer.status} for ${name}`);
      let size = 0;
      for await (const chunk of answer.body ?? []) {
        silence.refresh();
        size += chunk.length;
        if (size > maxBytes) throw new Error(`${name} is larger than it may be`);
        yield chunk;
      }
    } finally {
      clearTimeout(silence);
      request.abort();
    }
  }
}
