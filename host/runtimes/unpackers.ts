import { createWriteStream, openAsBlob } from "node:fs";
import { chmod, copyFile, mkdir, rm } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { Writable } from "node:stream";
import { finished } from "node:stream/promises";
import { renameWhenFree } from "../../desktop/system/renameWhenFree.mjs";
import { ProcessFailure, runProcess, systemTar } from "../../desktop/system/runProcess.ts";
import { isInside } from "../storage/isInside.ts";
import type { RuntimeSpec } from "./runtimeSpecs.ts";

const EXECUTABLE_NAME = /\.(sh|node|python|python3|git|lark-cli)$/i;
const OWNER_MAY_RUN = 0o100;

export const removeFolder = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });

/**
 * Unpacks a runtime into a neighbouring folder, and moves it into place when it is complete. Otherwise one that is half
 * unpacked, but has its program already, would be taken for complete.
 */
export async function unpackRuntime(source: string, installDir: string, spec: RuntimeSpec): Promise<void> {
  const unpack = spec.directFile ? copyDirectFile : unpackerFor(source);
  if (!unpack) return;
  const neighbour = `${installDir}.unpacking`;
  await removeFolder(neighbour);
  await mkdir(neighbour, { recursive: true });
  try {
    await unpack(source, neighbour);
    await removeFolder(installDir);
    await renameWhenFree(neighbour, installDir);
  } finally {
    await removeFolder(neighbour);
  }
}

function unpackerFor(source: string) {
  if (/\.zip$/i.test(source)) return extractZip;
  if (/\.tar\.gz$/i.test(source)) return extractTarGz;
  return /\.7z\.exe$/i.test(source) ? extractPortableGit : undefined;
}

function assertInside(parent: string, child: string): void {
  if (!isInside(parent, child)) throw new Error(`Refusing to write outside runtime root: ${child}`);
}

/** Unpacks the archive as a stream, so that the host can answer requests meanwhile. */
export async function extractZip(archive: string, target: string): Promise<void> {
  const { BlobReader, ZipReader } = await import("@zip.js/zip.js");
  const reader = new ZipReader(new BlobReader(await openAsBlob(archive)), {
    useWebWorkers: false,
    checkSignature: true,
    // The library need not judge the entries' names: `assertInside` does so below, when they have become paths.
    filenameValidation: "tolerant",
  });
  const entries = await reader.getEntries();
  const nameOf = ({ filename }: { filename: string }) => filename.replaceAll("\\", "/");
  const top = commonTopFolder(entries.map(nameOf));
  for (const entry of entries) {
    const stored = nameOf(entry);
    const name = stored.startsWith(top) ? stored.slice(top.length) : stored;
    if (entry.directory || name === "" || name.endsWith("/")) continue;
    const destination = resolve(target, name);
    assertInside(target, destination);
    await mkdir(dirname(destination), { recursive: true });
    const file = createWriteStream(destination);
    try {
      await Promise.all([entry.getData(Writable.toWeb(file) as WritableStream), finished(file)]);
    } finally {
      file.destroy();
    }
    if (EXECUTABLE_NAME.test(name) || (entry.externalFileAttributes >>> 16) & OWNER_MAY_RUN) {
      await chmod(destination, 0o755).catch(() => {});
    }
  }
}

/** The top folder that all nested entries share, with a slash at its end; empty when they share none. */
function commonTopFolder(names: string[]): string {
  const tops = new Set(names.flatMap((name) => /^[^/]+\//.exec(name)?.[0] ?? []));
  const [only = ""] = tops;
  return tops.size === 1 && only !== "../" ? only : "";
}

function extractTarGz(archive: string, target: string): Promise<void> {
  return runUnpacker("Runtime", systemTar(), ["-xzf", archive, "-C", target, "--strip-components=1"]);
}

function extractPortableGit(archive: string, target: string): Promise<void> {
  return runUnpacker("PortableGit", archive, ["-y", `-o${target}`]);
}

function copyDirectFile(file: string, target: string): Promise<void> {
  return copyFile(file, join(target, basename(file)));
}

async function runUnpacker(what: string, program: string, args: string[]): Promise<void> {
  try {
    await runProcess(program, args);
  } catch (error) {
    if (!(error instanceof ProcessFailure)) throw error;
    const how = error.outcome === "timeout" ? "timed out" : `failed with exit code ${error.outcome}`;
    throw new Error(`${what} extraction ${how}`, { cause: error });
  }
}
