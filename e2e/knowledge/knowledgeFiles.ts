import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { crc32, deflateRawSync } from "node:zlib";
import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js";
import { onTestFinished } from "vitest";

/** A document that a real office program has written. */
export function sample(name: string): Buffer {
  return readFileSync(join(import.meta.dirname, "../../host/knowledge/extraction/samples", name));
}

/** A folder as a test sees it: by paths with "/". */
export class Folder {
  readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  /** Gone when the test ends. */
  static temporary(files: Record<string, string | Uint8Array> = {}): Folder {
    const folder = new Folder(mkdtempSync(join(tmpdir(), "tavo-knowledge-")));
    onTestFinished(() => rmSync(folder.path, { recursive: true, force: true, maxRetries: 5 }));
    return folder.write(files);
  }

  at(path: string): string {
    return join(this.path, path);
  }

  write(files: Record<string, string | Uint8Array>): this {
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(this.at(path)), { recursive: true });
      writeFileSync(this.at(path), content);
    }
    return this;
  }

  read(path: string): string {
    return readFileSync(this.at(path), "utf8");
  }

  files(below = ""): string[] {
    return readdirSync(this.at(below), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => relative(this.path, join(parentPath, name)).replaceAll("\\", "/"))
      .sort();
  }

  /** The text of every file whose path fits. */
  texts(pattern = /./): Record<string, string> {
    return Object.fromEntries(
      this.files().flatMap((path) => (pattern.test(path) ? [[path, this.read(path)]] : [])),
    );
  }
}

/** A page of the wiki as a person would write it. */
export function handWrittenPage(
  title: string,
  type: string,
  body = "",
  more = "sources: [conversation]",
): string {
  const times = "created: 2026-01-01T00:00:00.000Z\nupdated: 2026-01-01T00:00:00.000Z";
  return `---\ntitle: ${title}\ntype: ${type}\nsummary: About it\nstatus: seed\n${times}\n${more}\n---\n\n# ${title}\n\n${body}\n`;
}

export async function zipOf(entries: Record<string, string | Buffer>): Promise<Buffer> {
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false });
  for (const [name, content] of Object.entries(entries)) {
    const bytes = Buffer.from(content);
    await writer.add(name, new Uint8ArrayReader(new Uint8Array(deflateRawSync(bytes, { level: 1 }))), {
      passThrough: true,
      compressionMethod: 8,
      uncompressedSize: bytes.length,
      signature: crc32(bytes),
    });
  }
  return Buffer.from(await writer.close());
}

/** Half a megabyte that unpacks to more than a hundred. */
export function zipBomb(entry: string, others: Record<string, string> = {}): Promise<Buffer> {
  return zipOf({ ...others, [entry]: Buffer.alloc(101 * 2 ** 20, " ") });
}
