import { existsSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "../../../shared/isRecord.ts";
import { asText } from "../../../shared/looseValues.ts";
import type { MailPreferences } from "../../../shared/mail.ts";
import { sanitizeSignatureHtml, textToSignatureHtml } from "../../../shared/mailSignature.ts";
import type { Untrusted } from "../../api/handle.ts";
import { keepDamagedFileSync, readTextSync } from "../../storage/jsonFiles.ts";
import { SynchronousAtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { signatureHtmlToText } from "./appendSignature.ts";

const DEFAULT_PREFERENCES: MailPreferences = { signature: "", signatureHtml: "" };

/** Stores the signature for all outgoing mail, and sanitises it at each read, since somebody may edit the file. */
export class JsonMailPreferencesRepository {
  readonly #path: string;

  constructor(dataDirectory: string) {
    this.#path = join(dataDirectory, "mail-preferences.json");
  }

  get(): MailPreferences {
    return this.#read() ?? { ...DEFAULT_PREFERENCES };
  }

  /**
   * Every run of the agent asks this. Most users without a signature have no file, and then `get` would lose time
   * looking for its backup.
   */
  hasSignature(): boolean {
    return existsSync(this.#path) && this.get().signature !== "";
  }

  save(input: Untrusted<MailPreferences>): MailPreferences {
    const preferences = preferencesOf(input);
    if (existsSync(this.#path) && !this.#read()) keepDamagedFileSync(this.#path);
    new SynchronousAtomicJsonFileWriter(this.#path).write(preferences);
    return preferences;
  }

  /** Undefined if the file is damaged. */
  #read(): MailPreferences | undefined {
    try {
      const stored = JSON.parse(readTextSync(this.#path) ?? "{}");
      if (!isRecord(stored)) return undefined;
      const { signature, signatureHtml } = stored;
      return preferencesOf({ signature, signatureHtml: signatureHtml ?? undefined });
    } catch {
      return undefined;
    }
  }
}

function preferencesOf({
  signature,
  signatureHtml = textToSignatureHtml(asText(signature)),
}: Untrusted<MailPreferences>): MailPreferences {
  const html = sanitizeSignatureHtml(signatureHtml);
  return { signature: signatureHtmlToText(html), signatureHtml: html };
}
