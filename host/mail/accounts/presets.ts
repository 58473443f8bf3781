import type { MailServerSettings } from "../../../shared/mail.ts";

export type Endpoint = Pick<MailServerSettings, "host" | "port" | "security">;

export interface Preset {
  id: string;
  /** The domains of the mail addresses that this provider gives out. */
  domains: string[];
  imap: Endpoint;
  smtp: Endpoint;
}

const IMAPS = { port: 993, security: "tls" } as const;
const SMTPS = { port: 465, security: "tls" } as const;
const SUBMISSION = { port: 587, security: "starttls" } as const;

function preset(id: string, domains: [string, ...string[]], smtp: Omit<Endpoint, "host"> = SMTPS): Preset {
  return {
    id,
    domains,
    imap: { host: `imap.${domains[0]}`, ...IMAPS },
    smtp: { host: `smtp.${domains[0]}`, ...smtp },
  };
}

export const CUSTOM: Preset = {
  id: "custom",
  domains: [],
  imap: { host: "", ...IMAPS },
  smtp: { host: "", ...SUBMISSION },
};

export const PRESETS: readonly Preset[] = [
  preset("gmail", ["gmail.com", "googlemail.com"], SUBMISSION),
  {
    id: "outlook",
    domains: ["outlook.com", "hotmail.com", "live.com", "office365.com"],
    imap: { host: "outlook.office365.com", ...IMAPS },
    smtp: { host: "smtp.office365.com", ...SUBMISSION },
  },
  preset("163", ["163.com"]),
  preset("vip163", ["vip.163.com"]),
  preset("126", ["126.com"]),
  preset("vip126", ["vip.126.com"]),
  preset("188", ["188.com"]),
  preset("vip188", ["vip.188.com"]),
  preset("yeah", ["yeah.net"]),
  preset("qq", ["qq.com"], SUBMISSION),
  preset("exmailqq", ["exmail.qq.com"]),
  preset("aliyun", ["aliyun.com"]),
  CUSTOM,
];

/** An unknown id counts as a custom server. */
export function presetOf(id: string): Preset {
  return PRESETS.find((known) => known.id === id) ?? CUSTOM;
}
