type Capability = "read" | "write";

/** Folders that the user lets the program work in. */
class WorkspaceAuthorizationRegistry {
  readonly #capabilities = new Map<string, Set<Capability>>();

  /** Adds these capabilities to what is allowed in the folder already. */
  authorize(path: string, capabilities: Capability[]): void {
    const key = normalized(path);
    this.#capabilities.set(key, new Set([...(this.#capabilities.get(key) ?? []), ...capabilities]));
  }

  revoke(path: string): void {
    this.#capabilities.delete(normalized(path));
  }

  paths(): string[] {
    return [...this.#capabilities.keys()];
  }

  writablePaths(): string[] {
    return this.paths().filter((path) => this.#capabilities.get(path)?.has("write"));
  }
}

/** Windows ignores the letter case of paths; other systems may not. */
function normalized(path: string): string {
  const normal = path.replaceAll("\\", "/").replace(/\/+$/, "");
  return /^[a-z]:(\/|$)/i.test(normal) ? normal.toLowerCase() : normal;
}

export const workspaceAuthorizations = new WorkspaceAuthorizationRegistry();

export function authorizeWorkspace(path: string, capabilities: Capability[] = ["read", "write"]): void {
  workspaceAuthorizations.authorize(path, capabilities);
}

export function revokeWorkspace(path: string): void {
  workspaceAuthorizations.revoke(path);
}
