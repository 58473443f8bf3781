export class SecretError extends Error {
  override readonly name = "SecretError";
  readonly code: "DECRYPT_FAILED" | "IO" | "BACKEND";

  constructor(code: SecretError["code"], message: string) {
    super(message);
    this.code = code;
  }
}

/** The file can't be read, or what stands in it are no secrets of any version. */
export class UnreadableSecretsError extends SecretError {
  readonly path: string;

  constructor(path: string, reason: string) {
    super("IO", `failed to load secrets file: ${reason}`);
    this.path = path;
  }
}
