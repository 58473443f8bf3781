import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join, normalize, sep } from "node:path";
import { contentTypeOf } from "../../shared/fileTypes.ts";

export interface PageFile {
  headers: { name: string; value: string }[];
  /** In Base64, as the browser takes it. */
  body: string;
}

/** The built pages of one folder, as the window's own origin serves them. */
export class PageFiles {
  readonly #folder: string;
  readonly #policy: string;
  readonly #cache = new Map<string, Promise<PageFile | undefined>>();

  /** `policy` is the content security policy of the pages, without its script-src. */
  constructor(folder: string, policy: string) {
    this.#folder = folder;
    this.#policy = policy;
  }

  /** The same files for pages that may load other things. */
  withPolicy(policy: string): PageFiles {
    return new PageFiles(this.#folder, policy);
  }

  /** Nothing for a path that names no file. */
  get(urlPath: string): Promise<PageFile | undefined> {
    const known = this.#cache.get(urlPath);
    if (known) return known;
    const loading = this.#load(urlPath);
    this.#cache.set(urlPath, loading);
    // A file that a virus scanner held just then can be read the next time.
    void loading.then((file) => file ?? this.#cache.delete(urlPath));
    return loading;
  }

  /** The text of a script that is put into pages instead of being asked for by them. */
  script(name: string): string {
    return readFileSync(join(this.#folder, name), "utf8");
  }

  /** Reads the entry page and the files that it names, so that the browser does not have to wait for them. */
  async preload(): Promise<void> {
    const html = Buffer.from((await this.get("/"))?.body ?? "", "base64").toString("utf8");
    for (const [, path] of html.matchAll(/ (?:src|href)="(\/[^"]+)"/g)) void this.get(path as string);
  }

  async #load(urlPath: string): Promise<PageFile | undefined> {
    let relative: string;
    let body: Buffer;
    try {
      // Fails for an address whose percent encoding is damaged.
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

/** Names the page's own inline scripts, so that no other inline script ever runs. */
async function scriptPolicy(html: Buffer): Promise<string> {
  // Slow to load, and this file is loaded before the browser is started.
  const { createHash } = await import("node:crypto");
  // The browser takes the hash after it has turned the line ends of a Windows checkout into its own.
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
