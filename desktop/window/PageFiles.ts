import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join, normalize, sep } from "node:path";
import { contentTypeOf } from "../../shared/fileTypes.ts";

export interface PageFile {
  headers: { name: string; value: string }[];
  /** In Base64, as the DevTools protocol wants it. */
  body: string;
}

/** Reads the built pages from a folder and adds the headers with which they are served to a window. */
export class PageFiles {
  readonly #folder: string;
  readonly #policy: string;
  readonly #cache = new Map<string, Promise<PageFile | undefined>>();

  /** `policy` is the pages' content security policy without `script-src`, which is computed for each page. */
  constructor(folder: string, policy: string) {
    this.#folder = folder;
    this.#policy = policy;
  }

  /** The same files with another content security policy, for pages that may load other things. */
  withPolicy(policy: string): PageFiles {
    return new PageFiles(this.#folder, policy);
  }

  /** Returns undefined if there is no such file. */
  get(urlPath: string): Promise<PageFile | undefined> {
    const known = this.#cache.get(urlPath);
    if (known) return known;
    const loading = this.#load(urlPath);
    this.#cache.set(urlPath, loading);
    // A failure isn't cached: a virus scanner may have locked the file for a moment.
    void loading.then((file) => file ?? this.#cache.delete(urlPath));
    return loading;
  }

  /** The text of a script that the host puts into pages, rather than the page loading it. */
  script(name: string): string {
    return readFileSync(join(this.#folder, name), "utf8");
  }

  /** Reads the main page and the files that it names in advance, so that the browser needn't wait for the disk. */
  async preload(): Promise<void> {
    const html = Buffer.from((await this.get("/"))?.body ?? "", "base64").toString("utf8");
    for (const [, path] of html.matchAll(/ (?:src|href)="(\/[^"]+)"/g)) void this.get(path as string);
  }

  async #load(urlPath: string): Promise<PageFile | undefined> {
    let relative: string;
    let body: Buffer;
    try {
      // `decodeURIComponent` throws if the address has broken percent encoding.
      relative = normalize(decodeURIComponent(urlPath === "/" ? "/index.html" : urlPath));
      if (relative.split(sep).includes("..")) return undefined;
      body = await readFile(join(this.#folder, relative));
    } catch {
      return undefined;
    }
    const type = contentTypeOf(relative);
    const headers = [
      { name: "Content-Type", value: type },
      { name: "Cache-Control", value: "no-store" },
      { name: "X-Content-Type-Options", value: "nosniff" },
    ];
    if (type.startsWith("text/html")) {
      headers.push({
        name: "Content-Security-Policy",
        value: `${await scriptPolicy(body)}; ${this.#policy}`,
      });
    }
    return { headers, body: body.toString("base64") };
  }
}

/** Returns a `script-src` with the hashes of the page's own inline scripts, so that the browser runs no others. */
async function scriptPolicy(html: Buffer): Promise<string> {
  // `node:crypto` is slow to load. Imported at the top, it would delay the start of the browser.
  const { createHash } = await import("node:crypto");
  // The browser converts Windows line ends before it computes the hash, so this must as well.
  const scripts = html
    .toString("utf8")
    .replace(/\r\n?/g, "\n")
    .matchAll(/<script>([\s\S]*?)<\/script>/g);
  const hashes = [...scripts].map(([, text]) => {
    return `'sha256-${createHash("sha256")
      .update(text as string)
      .digest("base64")}'`;
  });
  return ["script-src 'self' 'wasm-unsafe-eval'", ...hashes].join(" ");
}
