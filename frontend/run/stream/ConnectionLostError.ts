import { getI18n } from "../../shell/i18n/language.ts";

/** The host cannot be reached, or its answer broke off. */
export class ConnectionLostError extends Error {
  override readonly name = "ConnectionLostError";

  constructor(cause?: unknown) {
    super(getI18n().runtime.run.connectionLost, { cause });
  }
}
