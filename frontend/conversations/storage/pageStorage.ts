export type PageStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** The page's local storage. If there is none, access is denied or it is full, values are silently not kept. */
export const pageStorage: PageStorage = {
  getItem: (name) => attempt((storage) => storage.getItem(name)) ?? null,
  setItem: (name, value) => change((storage) => storage.setItem(name, value)),
  removeItem: (name) => change((storage) => storage.removeItem(name)),
};

function change(use: (storage: Storage) => void): void {
  attempt(use);
  globalThis.window?.__TAVOAGENT_STORAGE_COPY__?.renewSoon();
}

function attempt<Result>(use: (storage: Storage) => Result): Result | undefined {
  if (typeof window === "undefined") return undefined;
  try {
    return use(window.localStorage);
  } catch {
    return undefined;
  }
}
