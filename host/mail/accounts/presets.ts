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

/** Microsoft gives out addresses under a domain of each of these countries. */
const OUTLOOK_DOMAINS = `
  outlook.com outlook.at outlook.be outlook.cl outlook.co.id outlook.co.il outlook.co.th outlook.com.ar outlook.com.au
  outlook.com.br outlook.com.gr outlook.com.pe outlook.com.tr outlook.com.vn outlook.cz outlook.de outlook.dk outlook.es
  outlook.fr outlook.hu outlook.ie outlook.in outlook.it outlook.jp outlook.kr outlook.lv outlook.my outlook.ph
  outlook.pt outlook.sa outlook.sg outlook.sk
  hotmail.com hotmail.be hotmail.ca hotmail.ch hotmail.cl hotmail.co.il hotmail.co.jp hotmail.co.th hotmail.co.uk
  hotmail.co.za hotmail.com.ar hotmail.com.au hotmail.com.br hotmail.com.hk hotmail.com.tr hotmail.com.tw hotmail.cz
  hotmail.de hotmail.dk hotmail.es hotmail.fi hotmail.fr hotmail.gr hotmail.hu hotmail.it hotmail.my hotmail.nl
  hotmail.no hotmail.ph hotmail.rs hotmail.se hotmail.sg hotmail.sk
  live.com live.at live.be live.ca live.ch live.cl live.cn live.co.kr live.co.uk live.co.za live.com.ar live.com.au
  live.com.mx live.com.my live.com.pt live.com.sg live.de live.dk live.fi live.fr live.hk live.ie live.in live.it live.jp
  live.nl live.no live.ru live.se
  msn.com windowslive.com office365.com`
  .trim()
  .split(/\s+/);

export const PRESETS: readonly Preset[] = [
  preset("gmail", ["gmail.com", "googlemail.com"], SUBMISSION),
  {
    id: "outlook",
    domains: OUTLOOK_DOMAINS,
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
