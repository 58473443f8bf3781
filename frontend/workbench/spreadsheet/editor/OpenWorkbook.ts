import { writeFile } from "../../../shell/desktopBridge/fileSystem.ts";
import type { FileVersion } from "../../preview/fileVersion.ts";
import { saveEditedFile } from "../../preview/saveEditedFile.ts";
import {
  dropUnsavedWork,
  keepUnsavedWork,
  unsavedWorkOf,
  whenUnsavedWorkEnds,
} from "../../preview/unsavedWork.ts";
import { ExcelWorkbookAdapter } from "./ExcelWorkbookAdapter.ts";
import { hasOtherChanges } from "./hasOtherChanges.ts";
import { tellRefusal } from "./notices.ts";
import type { Snapshot } from "./toEditorSnapshot.ts";
import { WorkbookEditorSession } from "./WorkbookEditorSession.ts";

/** The API takes a file as a text, and no request above 50 MB. */
const MOST_SAVED_BYTES = 36 * 2 ** 20;
/** The program may be ending: what is not computed by then, the editor computes at the next start. */
const LONGEST_WAIT_FOR_KEEPING_MS = 1000;

export interface SavedWorkbook {
  version: FileVersion;
  /** Whether the user has changed something that is not written. */
  leavesChanges: boolean;
}

/**
 * A workbook in its editor. With unsaved changes it lives on when its view goes, editor and all: what the user can undo
 * and the cell that he is typing in are still there when he comes back.
 */
export class OpenWorkbook {
  readonly #filePath: string;
  readonly #session: WorkbookEditorSession;
  /** The state of the file that it was read from, or last written. */
  #version: FileVersion;
  #adapter: ExcelWorkbookAdapter | undefined;
  /** The file as an earlier run of the program would have saved it. */
  #unwritten: Uint8Array | undefined;
  /** The workbook as it was when the user was last told what is not saved. */
  #told: Snapshot | undefined;
  #isEdited = false;
  #isReadOnly = false;
  #stopWaiting = () => {};

  constructor(filePath: string, version: FileVersion) {
    this.#filePath = filePath;
    this.#version = version;
    this.#session = new WorkbookEditorSession({
      onEdit: () => this.#noteEdit(),
      onRefuse: (refusal) => tellRefusal(filePath, refusal),
    });
  }

  /** The one that was left with unsaved changes. */
  static unsaved(filePath: string): OpenWorkbook | undefined {
    const draft = unsavedWorkOf(filePath)?.draft;
    return draft instanceof OpenWorkbook ? draft : undefined;
  }

  /** What an earlier run of the program has left: to be loaded in place of the file. */
  static keptBytes(filePath: string): Uint8Array | undefined {
    const draft = unsavedWorkOf(filePath)?.draft;
    return draft instanceof Uint8Array ? draft : undefined;
  }

  /** Whether it is too large to be saved, and therefore cannot be edited. */
  get isReadOnly(): boolean {
    return this.#isReadOnly;
  }

  get hasPictures(): boolean {
    return this.#adapter?.hasPictures ?? false;
  }

  /** Its element must be shown: the editor measures it. */
  async load(bytes: Uint8Array): Promise<void> {
    this.#isReadOnly = bytes.length > MOST_SAVED_BYTES;
    const adapter = await ExcelWorkbookAdapter.load(bytes);
    await this.#session.mount(adapter.snapshot, adapter.workbook, !this.#isReadOnly);
    this.#adapter = adapter;
    this.#told = this.#session.content;
    const work = unsavedWorkOf(this.#filePath);
    // Unless the view has gone meanwhile.
    if (!this.#told || work?.draft !== bytes) return;
    this.#unwritten = bytes;
    this.#version = work.base;
    this.#keep();
  }

  show(host: HTMLElement): void {
    this.#stopWaiting();
    host.append(this.#session.element);
  }

  leave(): void {
    if (OpenWorkbook.unsaved(this.#filePath) !== this) {
      this.#session.dispose();
      return;
    }
    this.#session.element.remove();
    this.#stopWaiting = whenUnsavedWorkEnds(this.#filePath, () => {
      this.#stopWaiting();
      this.#session.dispose();
    });
  }

  /** Gives nothing when the user would rather keep what is on disk. A failed save changes nothing here. */
  async save(): Promise<SavedWorkbook | undefined> {
    const snapshot = await this.#session.snapshot();
    if (!this.#adapter || !this.#told || !snapshot) return undefined;
    const { content } = snapshot;
    this.#isEdited = false;
    const saved = await this.#adapter.save(snapshot);
    const bytes = saved?.bytes ?? this.#unwritten;
    if (bytes) {
      const version = await saveEditedFile(this.#filePath, this.#version, () =>
        writeFile(this.#filePath, bytes),
      );
      if (!version) return undefined;
      this.#version = version;
      this.#unwritten = undefined;
      if (saved) {
        this.#adapter = saved.next;
        this.#session.workbook = saved.next.workbook;
      }
    }
    const leavesChanges = hasOtherChanges(this.#told, content);
    this.#told = content;
    // The user may have gone on while the file was being written.
    if (this.#isEdited) this.#keep();
    else dropUnsavedWork(this.#filePath);
    return { version: this.#version, leavesChanges };
  }

  #noteEdit(): void {
    this.#isEdited = true;
    this.#keep();
  }

  #keep(): void {
    const toBytes = (isLeaving: boolean) => this.#toBytes(isLeaving);
    keepUnsavedWork<OpenWorkbook>(this.#filePath, { base: this.#version, draft: this, toBytes });
  }

  async #toBytes(isLeaving: boolean): Promise<Uint8Array | undefined> {
    const snapshot = await this.#session.snapshot({
      longestWaitMs: LONGEST_WAIT_FOR_KEEPING_MS,
      endsTyping: isLeaving,
    });
    const saved = snapshot && (await this.#adapter?.save(snapshot));
    return saved?.bytes ?? this.#unwritten;
  }
}
