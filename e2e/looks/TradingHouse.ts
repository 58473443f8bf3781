import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { utils, write } from "@e965/xlsx";
import type { Page } from "playwright-core";
import { LeadDatabase } from "../../host/leads/LeadDatabase.ts";
import { channel, company, contact, resultOf } from "../../host/leads/testing/results.ts";
import { createSchedule } from "../../shared/api/schedules.ts";
import { GLOBAL, LESSONS, StateFiles, USER } from "../memory/memoryScene.ts";
import { StandIn } from "../support/cloud/StandIn.ts";
import { signIn } from "../support/cloud/signIn.ts";
import { serveSkillHub } from "../support/cloud/skillHubService.ts";
import { TestCloud } from "../support/cloud/TestCloud.ts";
import { someCalls } from "../support/cloud/tokenService.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { JovServer } from "../support/mail/JovServer.ts";
import { answerOf, MailServers } from "../support/mail/MailServers.ts";
import { attachment, multipart, rawMessage, textPart } from "../support/mail/messages.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { seedConversations } from "../support/seedConversations.ts";
import { reload, TestHost } from "../support/TestHost.ts";
import {
  buyers,
  inbox,
  knowledgePages,
  quotation,
  quotedItems,
  searches,
  skills,
  tasks,
} from "./tradersData.ts";

const HOUR = 3_600_000;
const MODELS = ["deepseek-v4", "qwen3.6-plus", "glm-5", "kimi-k2.6"];

/** The program as a firm that sells lamps has it after some months, with all the services it can use. */
export class TradingHouse {
  readonly host: TestHost;
  readonly page: Page;
  readonly #servers: { stop(): Promise<void> }[];

  private constructor(host: TestHost, page: Page, servers: { stop(): Promise<void> }[]) {
    this.host = host;
    this.page = page;
    this.#servers = servers;
  }

  static async open(): Promise<TradingHouse> {
    const model = await ModelServer.start();
    const cloud = await TestCloud.start(model);
    const isSignedIn = (name: string, token: string) =>
      cloud.state.accounts.some((account) => account.loginName === name && account.token === token);
    const [mail, jov, hub, content] = await Promise.all([
      MailServers.start(),
      JovServer.start(isSignedIn),
      StandIn.start(),
      StandIn.start(),
    ]);
    serveSkillHub(hub, content, skills);
    const home = mkdtempSync(join(tmpdir(), "tavo-looks-"));
    const folder = writeFiles(home);
    const host = await TestHost.start({
      window: "headless",
      home,
      env: {
        ...cloud.env,
        ...mail.env,
        ...answeredBy(model),
        TAVOAGENT_JOV_BASE_URL: jov.url,
        TAVOAGENT_SKILL_HUB_BASE_URL: hub.url,
      },
    });
    for (const message of inbox) {
      const headers = {
        From: message.from,
        Subject: message.subject,
        Date: new Date(Date.now() - message.hoursAgo * HOUR).toUTCString(),
      };
      const source = message.file
        ? multipart(headers, "mixed", [
            textPart(message.text),
            attachment(message.file, Buffer.alloc(48_000)),
          ])
        : rawMessage(headers, message.text);
      mail.imap.deliver("sales@haiyue-lighting.example", source);
    }
    await mail.addAccount(host, "sales@haiyue-lighting.example", { name: "Sales" });
    for (const task of tasks) await answerOf(host, createSchedule, task);
    await seedConversations(host, [
      {
        id: "c1",
        title: "Buyers of garden lamps in Germany",
        workspacePath: folder,
        messages: quotation(folder),
      },
      { id: "c2", title: "Quotation for Müller Leuchtenvertrieb GmbH & Co. KG", workspacePath: folder },
      { id: "c3", title: "客户拜访计划：汉堡、鹿特丹、安特卫普三地行程", workspacePath: null },
      { id: "c4", title: "Freight from Ningbo to Hamburg", workspacePath: null, pinned: true, pinnedAt: 1 },
    ]);

    const account = cloud.state.addAccount({
      name: "Haiyue Lighting",
      advisor: "L200",
      wallet: cloud.state.addWallet({ models: MODELS, used: 1_800_000, calls: someCalls(500, MODELS) }),
    });
    cloud.state.pay(account);
    const knowledge = cloud.state.knowledgeOf(account);
    const catalogue = knowledge.addBase("LED 灯具产品资料", "给销售团队使用");
    knowledge.addBase("Certificates and test reports for the European Union");
    for (const [title, text] of Object.entries(knowledgePages)) knowledge.addTexts(catalogue, title, [text]);
    const page = await host.page();
    await page.evaluate((channels) => localStorage.setItem("tavo-im-channel", channels), storedChannels());
    await reload(page);
    await connectModel(page);
    await signIn(page, account);
    return new TradingHouse(host, page, [model, cloud, mail, jov, hub, content]);
  }

  async close(): Promise<void> {
    await this.host.dispose();
    await Promise.all(this.#servers.map((server) => server.stop()));
  }
}

/** What the program finds on the disk. Gives the folder that the user works in. */
function writeFiles(home: string): string {
  const leads = new LeadDatabase(join(home, "data", "leads", "leads.sqlite"));
  for (const { toolName, query } of searches) {
    const companies = buyers.map(({ person: _, mail, phone, ...firm }) =>
      company(firm.name, { ...firm, channels: [channel("email", mail), channel("phone", phone)] }),
    );
    const contacts = buyers.map(({ person, mail }, index) =>
      contact(person, companies[index] as (typeof companies)[0], {
        position: "Head of purchasing",
        channels: [channel("email", mail)],
      }),
    );
    leads.ingest({ toolName, query }, resultOf({ companies, contacts }));
  }
  leads.close();

  const state = new StateFiles(home);
  state.fill(USER, ["Exports garden and workshop lamps from Ningbo", "回复客户时语气简洁，先报价再谈交期"]);
  state.fill(GLOBAL, ["Prices are FOB Ningbo in US dollars unless the buyer asks otherwise"]);
  state.fill(LESSONS, ["Ask for the voltage before quoting: buyers in Peru need 220 V"]);
  for (const [title, text] of Object.entries(knowledgePages))
    state.write(`knowledge/Sales/${title}.md`, `---\ntitle: ${title}\ntype: Sales\n---\n\n${text}\n`);

  const folder = join(home, "Haiyue 2026");
  mkdirSync(join(folder, "orders"), { recursive: true });
  writeFileSync(join(folder, "price list.md"), "# Price list\n\nPrices are FOB Ningbo.\n");
  writeFileSync(join(folder, "Quotation HY-2026-118.xlsx"), quotationWorkbook());
  return folder;
}

function quotationWorkbook(): Buffer {
  const sheet = utils.aoa_to_sheet([["Item", "Pieces", "USD", "Total"]]);
  const rows = quotedItems.map(([item, pieces, price], index) => {
    return [item, pieces, price, { t: "n", v: pieces * price, f: `B${index + 2}*C${index + 2}` }];
  });
  utils.sheet_add_aoa(sheet, rows, { origin: "A2" });
  sheet["!cols"] = [{ wch: 26 }, { wch: 9 }, { wch: 9 }, { wch: 11 }];
  return write({ SheetNames: ["Quotation"], Sheets: { Quotation: sheet } }, { type: "buffer" });
}

function storedChannels(): string {
  const channel = (id: string, platform: string, name: string) => [
    id,
    { id, platform, name, enabled: false, createdAt: 0, appId: "cli_a1", appSecret: "secret" },
  ];
  const channels = [
    channel("feishu", "feishu", "外贸销售一部客户询盘群"),
    channel("slack", "slack", "Sales"),
  ];
  return JSON.stringify({ state: { channels: Object.fromEntries(channels) }, version: 3 });
}
