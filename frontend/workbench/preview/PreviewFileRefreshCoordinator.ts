import type { FileChangeEvent } from "../../../shared/api/files.ts";
import { sameFsPath } from "../../shell/desktopBridge/fsPaths.ts";
import { type FileVersion, isSameVersion } from "./fileVersion.ts";

const PREVIEW_REFRESH_DELAY_MS = 150;
const PROBES = 4;
const LARGE_FILE_BYTES = 20 * 2 ** 20;

const pauseAfter = ({ size }: FileVersion) => (size >= LARGE_FILE_BYTES ? 240 : 100);

/** Reports a change of a file once it holds still: a program that saves it may write many times within a moment. */
export class PreviewFileRefreshCoordinator {
  readonly #filePath: string;
  readonly #probe: () => Promise<FileVersion | undefined>;
  readonly #onStableChange: (version: FileVersion | undefined) => void;
  /**
   * Rises with each event about the file. The event starts a new wait for the file to hold still, and all earlier waits
   * end.
   */
  #generation = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    filePath: string,
    /**
     * Reads the file's present version; nothing when the file is gone. If this fails, no change is reported until the
     * next event.
     */
    probe: () => Promise<FileVersion | undefined>,
    onStableChange: (version: FileVersion | undefined) => void,
  ) {
    this.#filePath = filePath;
    this.#probe = probe;
    this.#onStableChange = onStableChange;
  }

  notify({ overflow, paths }: Pick<FileChangeEvent, "overflow" | "paths">): void {
    if (!overflow && !paths.some((path) => sameFsPath(path, this.#filePath))) return;
    const generation = ++this.#generation;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#settle(generation).catch(() => {}), PREVIEW_REFRESH_DELAY_MS);
  }

  dispose(): void {
    this.#generation++;
    clearTimeout(this.#timer);
  }

  async #settle(generation: number): Promise<void> {
    let version = await this.#probe();
    for (let probes = 0; version && probes < PROBES; probes++) {
      if (generation !== this.#generation) return;
      await new Promise((resolve) => setTimeout(resolve, pauseAfter(version as FileVersion)));
      if (generation !== this.#generation) return;
      const previous = version;
      version = await this.#probe();
      if (isSameVersion(version, previous)) break;
    }
    if (generation === this.#generation) this.#onStableChange(version);
  }
}
