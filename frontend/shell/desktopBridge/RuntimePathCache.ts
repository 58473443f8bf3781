/** Looks a path up once for the page's life; a failed look-up is forgotten, so the next one tries again. */
export class RuntimePathCache {
  readonly #paths = new Map<string, Promise<string>>();

  get(key: string, load: () => Promise<string>): Promise<string> {
    const known = this.#paths.get(key);
    if (known) return known;
    const loading = load();
    this.#paths.set(key, loading);
    loading.catch(() => {
      if (this.#paths.get(key) === loading) this.#paths.delete(key);
    });
    return loading;
  }
}
