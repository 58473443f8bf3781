/**
 * A JSON object on disk. The function given to `change` returns the new content, or `undefined` to leave the file
 * alone.
 */
export interface SettingsFile {
  read(): Promise<Record<string, unknown>>;
  change(change: (content: Record<string, unknown>) => Record<string, unknown> | undefined): Promise<void>;
}

/** What the runtime's `settings.json` says. Members that are not known here stay as they are. */
export class RuntimeSettings {
  readonly #file: SettingsFile;

  constructor(file: SettingsFile) {
    this.#file = file;
  }

  /** The shell that runs the commands of the tool `bash`. */
  async shellPath(): Promise<string | undefined> {
    const { shellPath } = await this.#file.read();
    return typeof shellPath === "string" && shellPath ? shellPath : undefined;
  }

  setShellPath(shellPath: string | undefined): Promise<void> {
    return this.#set({ shellPath });
  }

  /** Also removes the `compaction` setting that earlier releases wrote: the runtime's own defaults suit every model. */
  setDefaultModel(defaultProvider: string, defaultModel: string): Promise<void> {
    return this.#set({ defaultProvider, defaultModel, compaction: undefined });
  }

  #set(members: Record<string, string | undefined>): Promise<void> {
    return this.#file.change((content) => {
      const isSame = Object.entries(members).every(([name, value]) => content[name] === value);
      return isSame ? undefined : { ...content, ...members };
    });
  }
}
