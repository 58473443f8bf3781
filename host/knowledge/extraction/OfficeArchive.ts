import { type FileEntry, Uint8ArrayReader, ZipReader } from "@zip.js/zip.js";

/** A file of one megabyte can hold a gigabyte, and the host is one process for everything. */
const MOST_UNPACKED_BYTES = 100 * 2 ** 20;

/** How documents of an Office before 2007 begin, and all that have a password. */
const OLD_CONTAINER = Buffer.from([0xd0, 0xcf, 0x11, 0xe0]);

const numericOrder = new Intl.Collator("en", { numeric: true });

/** The zip archive of an office document. Only the entries that are read are unpacked. */
export class OfficeArchive {
  readonly #entries: Map<string, FileEntry>;
  #unpackedBytes = 0;

  private constructor(entries: FileEntry[]) {
    this.#entries = new Map(entries.map((entry) => [entry.filename, entry]));
  }

  static async open(bytes: Uint8Array): Promise<OfficeArchive> {
    if (OLD_CONTAINER.equals(bytes.subarray(0, OLD_CONTAINER.length))) {
      throw new Error("这是旧版 Office 文件或加密文件，请另存为不加密的 .xlsx、.docx 或 .pptx 后再导入");
    }
    const reader = new ZipReader(new Uint8ArrayReader(new Uint8Array(bytes)), {
      useWebWorkers: false,
      checkSignature: true,
    });
    return new OfficeArchive((await reader.getEntries()).filter((entry) => !entry.directory));
  }

  /** "slide2" comes before "slide10". */
  namesLike(pattern: RegExp): string[] {
    return [...this.#entries.keys()].filter((name) => pattern.test(name)).sort(numericOrder.compare);
  }

  /** Empty for an entry that is not there. */
  async text(name: string): Promise<string> {
    const entry = this.#entries.get(name);
    if (!entry) return "";
    checkUnpacked(this.#unpackedBytes + entry.uncompressedSize);
    const chunks: Uint8Array[] = [];
    // What comes out is counted too: the size that the archive declares can lie.
    const write = (chunk: Uint8Array) => {
      this.#unpackedBytes += chunk.length;
      checkUnpacked(this.#unpackedBytes);
      chunks.push(chunk);
    };
    await entry.getData(new WritableStream({ write }));
    return Buffer.concat(chunks).toString();
  }
}

function checkUnpacked(bytes: number): void {
  if (bytes > MOST_UNPACKED_BYTES) throw new Error("文件解压后超过 100 MB");
}
