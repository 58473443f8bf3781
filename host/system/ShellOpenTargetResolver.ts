import { posix, win32 } from "node:path";

export interface OpenTarget {
  kind: "path" | "url";
  value: string;
}

/** Tells whether a text that someone wants opened is an address or a path, in whatever form it was written. */
export class ShellOpenTargetResolver {
  readonly #platform: NodeJS.Platform;

  constructor(platform: NodeJS.Platform) {
    this.#platform = platform;
  }

  /** Fails for a file address that cannot be read. */
  resolve(input: string): OpenTarget {
    const value = this.removeWrappingQuotes(input);
    // Before the schemes: a drive looks like one of a single letter.
    if (this.isWindowsDrivePath(value) || this.isUncPath(value)) {
      return { kind: "path", value: this.normalizePath(value) };
    }
    if (/^file:/i.test(value)) return { kind: "path", value: this.resolveFileUrl(value) };
    if (/^[a-z][a-z\d+.-]*:/i.test(value)) return { kind: "url", value };
    return { kind: "path", value: this.normalizePath(value) };
  }

  removeWrappingQuotes(value: string): string {
    const text = value.trim();
    const quoted = /^(["'])(.*)\1$/s.exec(text);
    return quoted ? (quoted[2] as string).trim() : text;
  }

  isWindowsDrivePath(value: string): boolean {
    return /^[a-z]:[\\/]/i.test(value);
  }

  isUncPath(value: string): boolean {
    return /^(?:\/\/|\\\\)[^\\/]+[\\/]/.test(value);
  }

  resolveFileUrl(value: string): string {
    const rest = value.slice("file://".length);
    if (value.startsWith("//", "file:".length) && this.isWindowsDrivePath(rest))
      return this.normalizePath(rest);
    const { hostname, pathname } = new URL(value);
    const path = decodeURIComponent(pathname);
    if (hostname !== "" && hostname !== "localhost") return this.normalizePath(`\\\\${hostname}${path}`);
    return this.normalizePath(this.isWindowsDrivePath(path.slice(1)) ? path.slice(1) : path);
  }

  normalizePath(value: string): string {
    const windows = this.#platform === "win32" || this.isWindowsDrivePath(value) || this.isUncPath(value);
    return windows ? win32.normalize(value) : posix.normalize(value);
  }
}
