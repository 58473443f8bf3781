import { Failure } from "../../../shared/failures/Failure.ts";
import { givenText, recordOf } from "../../../shared/looseValues.ts";
import type { MailAccount, MailAccountInput, MailServerSettings } from "../../../shared/mail.ts";
import type { Untrusted } from "../../api/handle.ts";
import { CUSTOM, type Endpoint, PRESETS, presetOf } from "./presets.ts";

/** Knows the servers of common mail providers, and builds the record of every account. */
export class MailProviderProfileRegistry {
  list(): { id: string; domains: string[] }[] {
    return PRESETS.map(({ id, domains }) => ({ id, domains: [...domains] }));
  }

  /** The provider to which an address belongs. A sub-domain of a provider's domain doesn't count as the provider's. */
  detect(email: string): string {
    const domain = email.trim().toLowerCase().split("@")[1] ?? "";
    return (PRESETS.find(({ domains }) => domains.includes(domain)) ?? CUSTOM).id;
  }

  /**
   * Each value comes from the input, otherwise from the stored account, otherwise from the provider's preset. But when
   * the address or the provider changes, values that only repeat the old address or the old provider's preset change,
   * too. Otherwise the new password would be sent to the old provider.
   */
  createAccount(input: Untrusted<MailAccountInput>, id: string, existing?: MailAccount): MailAccount {
    const email = givenText(input.email)?.toLowerCase() ?? "";
    if (!/^\S+@\S+\.\S+$/.test(email)) throw new Failure("mail.invalidAccountAddress");
    const provider = this.#providerOf(givenText(input.provider), email, existing);
    const preset = presetOf(provider);
    // If only the provider changes, and to "custom", the account keeps its servers: that preset names none.
    const hasMoved = existing && (preset !== CUSTOM || email !== existing.email);
    const oldPreset = hasMoved ? presetOf(existing.provider) : preset;

    const orAddress = (value: unknown, stored: string | undefined) => {
      const text = givenText(value) ?? stored;
      return text === undefined || text === existing?.email ? email : text;
    };
    const server = (kind: "imap" | "smtp", given: Record<string, unknown>): MailServerSettings => {
      const stored = existing?.[kind];
      const endpoint = endpointOf(given, stored ?? preset[kind]);
      return {
        enabled: flag(given.enabled) ?? stored?.enabled ?? true,
        ...following(endpoint, oldPreset[kind], preset[kind]),
        username: orAddress(given.username, stored?.username),
        rejectUnauthorized: flag(given.rejectUnauthorized) ?? stored?.rejectUnauthorized ?? true,
      };
    };
    const givenImap = recordOf(input.imap);
    const givenSmtp = recordOf(input.smtp);
    const imap = {
      ...server("imap", givenImap),
      defaultMailbox: givenText(givenImap.defaultMailbox) ?? existing?.imap.defaultMailbox ?? "INBOX",
    };
    const smtp = {
      ...server("smtp", givenSmtp),
      fromAddress: orAddress(givenSmtp.fromAddress, existing?.smtp.fromAddress),
    };
    if (!imap.host || !smtp.host) throw new Failure("mail.serversMissing");

    const now = Date.now();
    return {
      id,
      name: orAddress(input.name, existing?.name),
      email,
      // An empty text removes the name: recipients see it, so the user must be able to get rid of it.
      displayName:
        typeof input.displayName === "string" ? givenText(input.displayName) : existing?.displayName,
      provider,
      authMode:
        oneOf(input.authMode, ["app-password", "oauth2-access-token"]) ??
        existing?.authMode ??
        "app-password",
      imap,
      smtp,
      enabled: flag(input.enabled) ?? existing?.enabled ?? true,
      defaultForSend: flag(input.defaultForSend) ?? existing?.defaultForSend ?? false,
      defaultForReceive: flag(input.defaultForReceive) ?? existing?.defaultForReceive ?? false,
      status: existing?.status ?? "draft",
      statusMessage: existing?.statusMessage,
      problems: existing?.problems,
      lastVerifiedAt: existing?.lastVerifiedAt,
      createdAt: existing?.createdAt ?? now,
      updatedAt: now,
    };
  }

  #providerOf(given: string | undefined, email: string, existing: MailAccount | undefined): string {
    const detected = this.detect(email);
    if (!existing) return given ?? detected;
    const provider = given ?? existing.provider;
    const isOfOldAddress =
      provider === existing.provider && provider !== CUSTOM.id && provider === this.detect(existing.email);
    // A company's own domain may be hosted by the provider in the input, so that provider is kept.
    const isConfirmed = given !== undefined && detected === CUSTOM.id;
    return isOfOldAddress && !isConfirmed ? detected : provider;
  }
}

function endpointOf({ host, port, security }: Record<string, unknown>, otherwise: Endpoint): Endpoint {
  return {
    host: givenText(host) ?? otherwise.host,
    port: typeof port === "number" && port > 0 ? port : otherwise.port,
    security: oneOf(security, ["tls", "starttls"]) ?? otherwise.security,
  };
}

/** Port and security work only as a pair, so they follow the new preset only if both are the old one's. */
function following(endpoint: Endpoint, oldPreset: Endpoint, preset: Endpoint): Endpoint {
  if (endpoint.host !== oldPreset.host) return endpoint;
  const isUsual = endpoint.port === oldPreset.port && endpoint.security === oldPreset.security;
  return isUsual ? preset : { ...endpoint, host: preset.host };
}

function flag(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}

function oneOf<const Word extends string>(value: unknown, words: Word[]): Word | undefined {
  return words.find((word) => word === value);
}
