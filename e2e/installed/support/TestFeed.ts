import { createHash, generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export const DESCRIPTION = `latest-${process.platform}-${process.arch}.json`;
export const ARCHIVE = "update.tar.gz";

/** An update feed that a test can make misbehave. */
export class TestFeed {
  /** By name: the bytes, or what answers in their place. */
  readonly files = new Map<string, Buffer | ((response: ServerResponse) => unknown)>();
  readonly asked: string[] = [];
  readonly #keys = generateKeyPairSync("ed25519");
  readonly #server = createServer((request, response) => {
    const name = String(request.url).slice(1);
    this.asked.push(name);
    const file = this.files.get(name);
    if (typeof file === "function") file(response);
    else response.writeHead(file ? 200 : 404).end(file);
  });

  static async start(): Promise<TestFeed> {
    const feed = new TestFeed();
    await once(feed.#server.listen(0, "127.0.0.1"), "listening");
    return feed;
  }

  get address(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  get publicKey(): string {
    return String(this.#keys.publicKey.export({ type: "spki", format: "pem" }));
  }

  /** Makes this the latest release; `stated` holds over what is true of it. */
  offer(version: string, archive: Buffer, stated: object = {}, key: KeyObject = this.#keys.privateKey): void {
    const { platform, arch } = process;
    const sha256 = createHash("sha256").update(archive).digest("hex");
    const release = { version, platform, arch, file: ARCHIVE, size: archive.length, sha256, ...stated };
    const description = Buffer.from(JSON.stringify(release));
    this.files.set(DESCRIPTION, description);
    this.files.set(`${DESCRIPTION}.sig`, sign(null, description, key));
    this.files.set(ARCHIVE, archive);
  }

  stop(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }
}
