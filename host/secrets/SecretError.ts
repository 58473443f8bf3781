export class SecretError extends Error {
  override readonly name = "SecretError";
  readonly code: "DECRYPT_FAILED" | "IO" | "BACKEND";

  constructor(code: SecretError["code"], message: string) {
    super(message);
    this.code = code;
  }
}

/** The secrets file can't be read, or holds something else than secrets. */
export class UnreadableSecretsError extends SecretError {
  readonly path: string;

  constructor(path: string, reason: string) {
    super("IO", `failed to load secrets file: ${reason}`);
    this.path = path;
  }
}
