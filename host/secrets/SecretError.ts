export class SecretError extends Error {
  override readonly name = "SecretError";
  readonly code: "DECRYPT_FAILED" | "IO" | "BACKEND";

  constructor(code: SecretError["code"], message: string) {
    super(message);
    this.code = code;
  }
}
