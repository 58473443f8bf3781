/** What the model providers need of the secret store. */
export interface Secrets {
  list(): string[];
  get(name: string): string | null | undefined;
  set(name: string, value: string): unknown;
  delete(name: string): unknown;
}
