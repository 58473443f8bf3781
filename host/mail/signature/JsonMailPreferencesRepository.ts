import { join } from "node:path";
import type { MailPreferences } from "../../../shared/mail.ts";
import { sanitizeSignatureHtml, textToSignatureHtml } from "../../../shared/mailSignature.ts";
import type { Untrusted } from "../../api/handle.ts";
import { readTextSync } from "../../storage/jsonFiles.ts";
import { SynchronousAtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { asText } from "../inputs.ts";
import { signatureHtmlToText } from "./appendSignature.ts";

const DEFAULT_PREFERENCES: MailPreferences = { signature: "", signatureHtml: "" };

/** The one signature of all outgoing mail. It is sanitised at every read too: the file can be edited by hand. */
export class JsonMailPreferencesRepository {
  readonly #path: string;

  constructor(dataDirectory: string) {
    this.#path = join(dataDirectory, "mail-preferences.json");
  }

  get(): MailPreferences {
    try {
      const { signature, signatureHtml } = JSON.parse(readTextSync(this.#path) ?? "{}");
      return preferencesOf({ signature, signatureHtml: signatureHtml ?? undefined });
    } catch {
      return { ...DEFAULT_PREFERENCES };
    }
  }

  save(input: Untrusted<MailPreferences>): MailPreferences {
    const preferences = preferencesOf(input);
    new SynchronousAtomicJsonFileWriter(this.#path).write(preferences);
    return preferences;
  }
}

function preferencesOf({
  signature,
  signatureHtml = textToSignatureHtml(asText(signature)),
}: Untrusted<MailPreferences>): MailPreferences {
  const html = sanitizeSignatureHtml(signatureHtml);
  return { signature: signatureHtmlToText(html), signatureHtml: html };
}
