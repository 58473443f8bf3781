import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setDefaultCACertificates } from "node:tls";
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from "vitest";
import { createMailService, type RunningMail } from "../../host/mail/createMailService.ts";
import { SecretStore } from "../../host/secrets/SecretStore.ts";
import { MailServers } from "../support/mail/MailServers.ts";
import { rawMessage } from "../support/mail/messages.ts";
import { slowSearches } from "../support/mail/slowSearches.ts";
import { lacksDovecot } from "../support/mail/TestDovecot.ts";

// The service runs in this process, where a test can poll and let time pass without waiting for it.
describe.skipIf(lacksDovecot())("the mail service as time passes", () => {
  let servers: MailServers;
  let folder: string;
  let mail: RunningMail;
  let notices: object[];

  beforeAll(async () => {
    servers = await MailServers.start();
    setDefaultCACertificates([servers.certificate.cert]);
  });
  afterAll(() => servers?.stop());
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "tavo-mail-"));
    notices = [];
    const secrets = SecretStore.load(join(folder, "secrets.json"));
    const notifications = { send: (notice: object) => notices.push(notice) };
    const customers = { admit: async () => undefined, noteSent: async () => {} };
    mail = createMailService(
      { dataDirectory: folder, secrets, notifications, publish() {}, customers },
      join(folder, "accounts.json"),
    );
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
    mail.service.close();
    rmSync(folder, { recursive: true, maxRetries: 5 });
  });

  test("new mail is told of once, and what was there at the first poll never", async () => {
    const email = "watched@trader.example";
    vi.stubGlobal("navigator", { language: "zh-CN" });
    mail.service.accounts.saveAccount({ ...servers.account("locked@trader.example"), credential: "wrong" });
    const { id: accountId } = mail.service.accounts.saveAccount({ ...servers.account(email), name: "外贸" });
    const noticesAfter = async (...subjects: string[]) => {
      for (const Subject of subjects) servers.imap.deliver(email, rawMessage({ Subject }));
      await mail.monitor.poll();
      return notices.splice(0);
    };
    expect(await noticesAfter("Old")).toEqual([]);
    expect(await noticesAfter("Order")).toEqual([
      { title: "收到来自 Anna Weber 的新邮件", body: "Order", onlyWhenMinimized: true },
    ]);
    expect(await noticesAfter()).toEqual([]);
    expect(await noticesAfter("One", "Two", "")).toMatchObject([
      { title: "外贸 收到 3 封新邮件", body: "点击 TavoAgent 查看邮件" },
    ]);
    await noticesAfter(...Array.from({ length: 50 }, (_, index) => `Order ${index}`));
    await mail.service.reader.deleteMessages({ accountId }, [50]);
    // The oldest ones, still unread, have moved up into what is looked at.
    expect(await noticesAfter()).toEqual([]);
    await servers.imap.renumber(email);
    expect(await noticesAfter()).toEqual([]);
    vi.stubGlobal("navigator", { language: "en-US" });
    expect(await noticesAfter("Order")).toMatchObject([{ title: "New email from Anna Weber" }]);
    expect(await noticesAfter("One", "Two")).toMatchObject([{ title: "外贸: 2 new messages" }]);
  });

  test("a password that has expired shows on the account, and is not tried until the server locks it", async () => {
    const account = servers.account("expired@trader.example");
    const { id } = mail.service.accounts.saveAccount(account);
    await mail.service.accounts.testAccount(id);
    mail.service.accounts.saveAccount({ id, email: account.email, credential: "expired" });
    const statusAfterPolls = async () => {
      for (let poll = 0; poll < 5; poll++) await mail.monitor.poll();
      return mail.service.accounts.getAccount(id).status;
    };
    expect(await statusAfterPolls()).toBe("error");
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 15 * 60_000 });
    expect(await statusAfterPolls()).toBe("error");
    mail.service.accounts.saveAccount({ id, ...account });
    expect(await statusAfterPolls()).toBe("connected");
    // The test, the two tries, and the new password.
    await expect.poll(() => servers.imap.logins(account.email)).toBe(4);
  });

  test("a connection that a new network has cut off is given up after seconds", async () => {
    const links: Socket[] = [];
    const network = createServer((client) => {
      const server = connect(servers.imap.tlsPort, "127.0.0.1");
      links.push(client, server);
      for (const link of [client, server]) link.on("error", () => {});
      client.pipe(server).pipe(client);
    });
    onTestFinished(() => void network.close());
    await once(network.listen(0, "127.0.0.1"), "listening");
    const { port } = network.address() as AddressInfo;
    mail.service.accounts.saveAccount({
      ...servers.account("travels@trader.example"),
      imap: { host: "127.0.0.1", port },
    });
    await mail.service.reader.search({});
    for (const link of links) link.unpipe();
    expect(await mail.service.reader.search({})).toMatchObject({ items: [] });
  });

  test("a mail opens while the server still searches all words", async () => {
    const slow = await slowSearches(servers.imap.tlsPort, servers.certificate, () => new Promise(() => {}));
    onTestFinished(slow.stop);
    const account = servers.account("searched@trader.example");
    const { id: accountId } = mail.service.accounts.saveAccount({
      ...account,
      imap: { host: "127.0.0.1", port: slow.port },
    });
    servers.imap.deliver(account.email, rawMessage({}));
    const search = mail.service.reader.search({ text: "order" }).catch(() => "given up");
    const first = Promise.race([search, mail.service.reader.getMessage({ accountId }, 1)]);
    expect(await first).toMatchObject({ subject: "Inquiry" });
  });

  test("an old list is answered at once and replaced behind the scenes", async () => {
    const email = "cached@trader.example";
    mail.service.accounts.saveAccount(servers.account(email));
    await mail.service.reader.searchCached({});
    servers.imap.deliver(email, rawMessage({ Subject: "New" }));
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 31_000 });
    expect(await mail.service.reader.searchCached({})).toEqual({ items: [], stale: true });
    await expect
      .poll(() => mail.service.reader.searchCached({}))
      .toMatchObject({ items: [{ subject: "New" }], stale: false });
  });
});
