import { spawn } from "node:child_process";
import { createHash, sign } from "node:crypto";
import { once } from "node:events";
import { createWriteStream, mkdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { createGzip } from "node:zlib";

const { platform, arch } = process;
const tar = platform === "win32" ? join(process.env.SystemRoot, "System32", "tar.exe") : "/usr/bin/tar";

/** Writes this platform's files into the feed's folder: the archive, its description, and a signature for that. */
export async function writeFeed(feed, { folder, version, key, releaseNotes, packsFast }) {
  mkdirSync(feed, { recursive: true });
  const file = `TavoAgent-${version}-${platform}-${arch}.tar.gz`;
  const hash = createHash("sha256");
  const packer = spawn(tar, ["-cf", "-", "-C", folder, "."], { stdio: ["ignore", "pipe", "inherit"] });
  const [[code]] = await Promise.all([
    once(packer, "exit"),
    pipeline(
      packer.stdout,
      createGzip({ level: packsFast ? 1 : 6, chunkSize: 1024 * 1024 }).on("data", (bytes) =>
        hash.update(bytes),
      ),
      createWriteStream(join(feed, file)),
    ),
  ]);
  if (code !== 0) throw new Error(`tar ended with code ${code}`);

  const release = {
    version,
    platform,
    arch,
    file,
    size: statSync(join(feed, file)).size,
    sha256: hash.digest("hex"),
    releaseDate: new Date().toISOString(),
    releaseName: `TavoAgent ${version}`,
    releaseNotes,
  };
  const description = Buffer.from(JSON.stringify(release, null, 2));
  const path = join(feed, `latest-${platform}-${arch}.json`);
  writeFileSync(path, description);
  writeFileSync(`${path}.sig`, sign(null, description, key));
}
