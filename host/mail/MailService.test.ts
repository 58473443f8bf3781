import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MailAccountInput } from "../../shared/mail.ts";
import { SecretStore } from "../secrets/SecretStore.ts";
import { createMailService } from "./createMailService.ts";
import { MailRuntime } from "./MailRuntime.ts";
import type { MailService } from "./MailService.ts";

// Nothing here reaches a server: those cases are in e2e/mail/.

let home: string;
let mail: MailService;
let secrets: SecretStore;
const accountFile = () => join(home, "mail-accounts.json");
const context = () => ({
  dataDirectory: home,
  secrets,
  notifications: { send() {} },
  publish() {},
  customers: { admit: async () => undefined, noteSent: async () => {} },
});

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-mail-"));
  vi.stubEnv("HOME", home);
  vi.stubEnv("USERPROFILE", home);
  secrets = SecretStore.load(join(home, "secrets.json"));
  mail = createMailService(context(), accountFile()).service;
});
afterEach(() => {
  mail.close();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, maxRetries: 5 });
});

const own = { imap: { host: "in.firm.example" }, smtp: { host: "out.firm.example" } };

test.each<[MailAccountInput, object | string]>([
  [
    { email: " Li@VIP.163.com " },
    {
      email: "li@vip.163.com",
      name: "li@vip.163.com",
      provider: "vip163",
      status: "draft",
      imap: { host: "imap.vip.163.com", port: 993, username: "li@vip.163.com", defaultMailbox: "INBOX" },
      smtp: { host: "smtp.vip.163.com", port: 465, security: "tls" },
    },
  ],
  [
    {
      email: "li@firm.example",
      enabled: false,
      imap: own.imap,
      smtp: { ...own.smtp, port: 0, rejectUnauthorized: false },
    },
    {
      provider: "custom",
      enabled: false,
      smtp: { port: 587, security: "starttls" },
      statusMessage: expect.stringContaining("已关闭证书校验"),
    },
  ],
  [{ email: "li@hotmail.es" }, { provider: "outlook", imap: { host: "outlook.office365.com" } }],
  [{ email: "li@firm.example", imap: own.imap }, "必须填写 IMAP 和 SMTP 服务器"],
  [{ email: "li at qq.com" }, "邮箱地址格式不正确"],
])("a new account from %j", (input, expected) => {
  if (typeof expected === "string") expect(() => mail.accounts.saveAccount(input)).toThrow(expected);
  else expect(mail.accounts.saveAccount(input)).toMatchObject(expected);
  expect(mail.accounts.listAccounts()).toHaveLength(typeof expected === "string" ? 0 : 1);
});

test.each<[string, MailAccountInput, Partial<MailAccountInput>, object | string]>([
  [
    "a corrected typo",
    { email: "lii@qq.com", smtp: { fromAddress: "sales@firm.example" } },
    { email: "li@qq.com" },
    { name: "li@qq.com", imap: { username: "li@qq.com" }, smtp: { fromAddress: "sales@firm.example" } },
  ],
  [
    "an address at another provider",
    { email: "li@qq.com" },
    { email: "li@163.com" },
    {
      provider: "163",
      imap: { host: "imap.163.com" },
      smtp: { host: "smtp.163.com", port: 465, security: "tls" },
    },
  ],
  [
    "another provider, with a port and a host of one's own",
    { email: "li@firm.example", provider: "163", imap: own.imap, smtp: { port: 994 } },
    { provider: "qq" },
    { imap: own.imap, smtp: { host: "smtp.qq.com", port: 994, security: "tls" } },
  ],
  [
    "a preset turned custom",
    { email: "li@qq.com" },
    { provider: "custom" },
    { imap: { host: "imap.qq.com" } },
  ],
  [
    "an address at unknown servers",
    { email: "li@qq.com" },
    { email: "li@firm.example", provider: undefined },
    "必须填写 IMAP 和 SMTP 服务器",
  ],
])("%s takes along what only repeated the old values", (_, first, change, expected) => {
  const account = mail.accounts.saveAccount(first);
  // The form sends every stored value back; other callers send the change alone.
  for (const input of [
    { ...account, ...change },
    { id: account.id, email: account.email, ...change },
  ]) {
    writeFileSync(accountFile(), JSON.stringify({ accounts: [account] }));
    if (typeof expected === "string") expect(() => mail.accounts.saveAccount(input)).toThrow(expected);
    else expect(mail.accounts.saveAccount(input)).toMatchObject(expected);
  }
});

test("exactly one account is the default for sending, and one for receiving", async () => {
  const holders = () =>
    (["defaultForSend", "defaultForReceive"] as const).map((flag) =>
      mail.accounts
        .listAccounts()
        .flatMap((account) => (account[flag] ? account.name : []))
        .join("+"),
    );
  const a = mail.accounts.saveAccount({
    email: "a@qq.com",
    name: "a",
    defaultForSend: false,
    enabled: false,
  });
  expect(holders()).toEqual(["a", "a"]);
  const b = mail.accounts.saveAccount({ email: "b@qq.com", name: "b", defaultForSend: true });
  // The disabled default is passed over, and then whoever lacks a code.
  await expect(mail.reader.search({})).rejects.toThrow("邮箱账户缺少授权码或凭据：b");
  const input = { email: "c@qq.com", name: "c", credential: " code " };
  const c = mail.accounts.saveAccount({ ...input, imap: { enabled: false } });
  expect(holders()).toEqual(["b", "a"]);
  await expect(mail.reader.search({})).rejects.toThrow("该账户未启用 IMAP");
  await expect(mail.reader.search({ accountId: a.id })).rejects.toThrow("邮箱账户已停用：a");
  mail.accounts.saveAccount({ ...b, defaultForSend: false });
  expect(holders()).toEqual(["c", "a"]);
  expect(secrets.get(`mail:account:${c.id}:credential`)).toBe("code");
  mail.accounts.deleteAccount(c.id);
  expect(holders()).toEqual(["a", "a"]);
  expect(secrets.list()).toEqual([]);
});

test("a mailbox is added once, and one that never got its code is taken up again", () => {
  const draft = mail.accounts.saveAccount({ email: "li@qq.com" });
  expect(mail.accounts.saveAccount({ email: "Li@qq.com", credential: "code" }).id).toBe(draft.id);
  expect(() => mail.accounts.saveAccount({ email: "li@qq.com", credential: "other" })).toThrow(
    "已经添加过：li@qq.com",
  );
  expect(mail.accounts.saveAccount({ email: "li@qq.com", imap: own.imap }).id).not.toBe(draft.id);
});

test("a damaged account file is kept aside, and one that cannot be read fails the call", () => {
  writeFileSync(accountFile(), '{"accounts":[{"email":"li@');
  expect(mail.accounts.listAccounts()).toEqual([]);
  mail.accounts.saveAccount({ email: "li@qq.com" });
  const kept = readdirSync(home).filter((name) => name.includes(".damaged-"));
  expect(kept.map((name) => readFileSync(join(home, name), "utf8"))).toEqual(['{"accounts":[{"email":"li@']);
  rmSync(accountFile());
  mkdirSync(accountFile());
  expect(() => mail.accounts.listAccounts()).toThrow();
});

test("accounts of older skills are imported once each, and shown without their credentials", () => {
  const write = (skill: string, lines: string[]) => {
    mkdirSync(join(home, ".config", skill), { recursive: true });
    writeFileSync(join(home, ".config", skill, ".env"), lines.join("\r\n"));
  };
  write("imap-smtp-email", [
    "# PROVIDER=qq",
    "PROVIDER=VIP.163",
    "USERNAME = li@vip.163.com",
    'PASSWORD="pass=word"',
    "WORK_IMAP_HOST=in.firm.example",
    "WORK_IMAP_PORT=143",
    "WORK_IMAP_TLS=false",
    "WORK_SMTP_HOST=out.firm.example",
    "WORK_SMTP_PORT=none",
    "WORK_SMTP_USER=li@firm.example",
    "WORK_SMTP_PASS=work-word",
    "HALF_PROVIDER=qq",
    "HALF_USERNAME=half@qq.com",
  ]);
  write("mail-skills", ["PROVIDER=qq", "USERNAME=LI@vip.163.com", "PASSWORD=later-word"]);
  const known = mail.accounts.saveAccount({ email: "li@firm.example", ...own });

  expect(mail.accounts.migrationStatus()).toMatchObject({ migrated: false, candidates: 2 });
  expect(JSON.stringify(mail.accounts.migrationStatus())).not.toContain("word");
  const imported = mail.accounts.importLegacyAccounts();
  expect(imported).toMatchObject([
    { provider: "vip163", smtp: { port: 465, security: "tls" }, hasCredential: true },
    { id: known.id, name: "work", imap: { port: 143, security: "starttls" }, smtp: { port: 587 } },
  ]);
  expect(imported.map(({ id }) => secrets.get(`mail:account:${id}:credential`))).toEqual([
    "pass=word",
    "work-word",
  ]);
  expect(mail.accounts.migrationStatus().migrated).toBe(true);
});

test("a signature file of the older form, or edited by hand, gives safe HTML", () => {
  const read = (stored: object) => {
    writeFileSync(join(home, "mail-preferences.json"), JSON.stringify(stored));
    return mail.preferences.get();
  };
  expect(read({ signature: "Li\nA & B" })).toEqual({
    signature: "Li\nA & B",
    signatureHtml: "Li<br>A &amp; B",
  });
  expect(read({ signatureHtml: "<b onclick=x>Li</b>" }).signatureHtml).toBe("<b>Li</b>");
  expect(mail.preferences.save({ signature: "Li", signatureHtml: "" })).toEqual({
    signature: "",
    signatureHtml: "",
  });
});

test("a host that serves no API has no mail service", async () => {
  await expect(new MailRuntime(context()).get()).rejects.toThrow("邮箱服务尚未初始化");
});
