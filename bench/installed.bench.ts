// Measures what an installed build does in the background: downloading its next version and unpacking its runtimes.
import { randomBytes } from "node:crypto";
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { inflateRawSync } from "node:zlib";
import { Uint8ArrayReader, Uint8ArrayWriter, ZipReader, ZipWriter } from "@zip.js/zip.js";
import { run, TestPackage } from "../e2e/installed/support/TestPackage.ts";
import { extractZip } from "../host/runtimes/unpackers.ts";
import { UpdateService } from "../host/update/UpdateService.ts";
import { compare } from "./support/compare.ts";
import { timedStarts } from "./support/timedStarts.ts";

const made = await TestPackage.make();
const scratch = join(made.folder, "scratch");

/**
 * Empties and refills the scratch folder before the clock starts. Each round therefore begins with
 * version 1.0.0 as the current one and without files of the round before, and the set-up is not
 * counted.
 */
async function timed(work: () => unknown): Promise<number> {
  rmSync(scratch, { recursive: true, force: true });
  mkdirSync(join(scratch, "versions", "1.0.0"), { recursive: true });
  writeFileSync(join(scratch, "current"), "1.0.0");
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function measureUpdate(): Promise<void> {
  const stamp = join(made.folder, "TavoAgent", "versions", made.version, "build.json");
  const { updateKey: publicKey } = JSON.parse(readFileSync(stamp, "utf8"));
  // The baseline downloads this archive by its name from the same feed address that the service
  // uses.
  const archive = basename(String(globSync(join(made.feedFolder, "*.tar.gz"))[0]));
  const { platform, arch } = process;
  await compare({
    name: 'from the check to "update:downloaded", beside curl, sha256sum and tar (ms)',
    atMost: 1.3,
    rounds: 3,
    product: () =>
      timed(async () => {
        const service = new UpdateService({
          program: join(scratch, "versions", "1.0.0"),
          feed: { address: made.feedAddress, publicKey, platform, arch, fetch },
          emitEvent: () => {},
          quit: () => {},
          start: { args: [], env: {} },
        });
        await service.checkForUpdates();
        await service.downloadUpdate();
      }),
    baseline: () =>
      timed(() => {
        // The steps are joined by &&, and -f makes curl fail on an HTTP error, so a failed
        // download is not hashed or unpacked. The checksum is only computed, for its cost, and
        // compared with nothing.
        const script = `curl -sfo a.tgz ${made.feedAddress}/${archive} && sha256sum a.tgz && tar -xzf a.tgz`;
        return run("sh", ["-c", script], { cwd: scratch });
      }),
  });
}

/** Writes a zip file of 100 MB. The files in it compress about as well as programs do. */
async function writeZip(path: string): Promise<void> {
  const zip = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false });
  // Each file is 1 MiB of random bytes written as 2 MiB of hex digits. A digit carries 4 bits in
  // an 8-bit character, so deflate can save at most about half: 88 files need at least 92 million
  // bytes, and its overhead brings them near 100 MB.
  for (let file = 0; file < 88; file++) {
    await zip.add(
      `python/${file}.dll`,
      new Uint8ArrayReader(Buffer.from(randomBytes(2 ** 20).toString("hex"))),
    );
  }
  writeFileSync(path, await zip.close());
}

async function measureUnpacking(): Promise<void> {
  const path = join(made.folder, "python.zip");
  await writeZip(path);
  // Read once and ahead of the rounds, so the baseline does not pay for reading the zip's
  // directory.
  const entries = await new ZipReader(new Uint8ArrayReader(readFileSync(path))).getEntries();
  await compare({
    name: "longest pause while a zip of 100 MB is unpacked, beside unpacking it in one call (ms)",
    atMost: 0.1,
    rounds: 3,
    async product() {
      const pauses = monitorEventLoopDelay({ resolution: 1 });
      // enable() returns true when it starts the monitor, so && goes on to the unpacking. It is
      // called inside the timed work to keep the clearing of the scratch folder out of the pauses.
      // The total time is dropped; only the longest pause counts, in nanoseconds until it is
      // divided by 1e6.
      await timed(() => pauses.enable() && extractZip(path, scratch));
      pauses.disable();
      return pauses.max / 1e6;
    },
    baseline: () =>
      timed(() => {
        const bytes = readFileSync(path);
        for (const { filename, offset, compressedSize } of entries) {
          // The data follows a local header of 30 bytes, the name and an extra field, whose
          // lengths stand at bytes 26 and 28. For python/0.dll at offset 0 without an extra field,
          // it starts at 30 + 12 = 42. The lengths come from the local header because its extra
          // field may differ from the one in the directory.
          const start = offset + 30 + bytes.readUInt16LE(offset + 26) + bytes.readUInt16LE(offset + 28);
          writeFileSync(
            join(scratch, basename(filename)),
            inflateRawSync(bytes.subarray(start, start + compressedSize)),
          );
        }
      }),
  });
}

async function measureStart(): Promise<void> {
  const home = join(made.folder, "home");
  const tools = ["npm", "npx"].flatMap((name) => [`bin/${name}`, `lib/node_modules/npm/bin/${name}-cli.js`]);
  // Creates six empty files: node, a command and a script for each of npm and npx, and python3.
  // They only have to exist before the first start is measured.
  for (const file of [...["bin/node", ...tools].map((name) => `node/${name}`), "python/bin/python3"]) {
    const path = join(home, "data", "runtimes", file);
    mkdirSync(join(path, ".."), { recursive: true });
    writeFileSync(path, "");
  }
  const starts = await timedStarts();
  await compare({
    name: "start with runtimes in place, beside a bare window (ms)",
    atMost: 1.5,
    product: async () => (await starts.program("answered", { home })).milliseconds,
    baseline: async () => (await starts.bareWindow()).milliseconds,
  });
  starts.close();
}

try {
  await measureUpdate();
  await measureUnpacking();
  await measureStart();
} finally {
  made.remove();
}
