import { randomUUID } from "node:crypto";
import { Signal } from "../../../shared/Signal.ts";
import type { StoredDigitalHuman } from "./digitalHumanService.ts";
import { KnownSentences } from "./KnownSentences.ts";
import { StoredKnowledge } from "./StoredKnowledge.ts";

/** 500,000 units are ¥7.20. */
export const TOP_UP_QUOTA = 5_000_000;

/** The credit behind one key of the hosted models. */
export interface Wallet {
  key: string;
  models: string[];
  granted: number;
  used: number;
  /** Seconds since the epoch; 0 is never. */
  expiresAt: number;
  /** As the token service lists them. */
  calls: object[];
  /** As the account service lists them, the newest first. */
  recharges: object[];
}

export interface CloudAccount {
  loginName: string;
  password: string;
  name: string;
  code: string;
  phone?: string;
  /** Of the latest sign-in; an earlier one has ended. */
  token?: string;
  /** Without one the account has no access to skills. */
  skillKey?: string;
  /** Without one it has no hosted models. */
  wallet?: Wallet;
  /** The code of the advisor that it is bound to. */
  advisor?: string;
  /** Without one it has no digital humans. */
  digitalHuman?: StoredDigitalHuman;
}

/** What the maker's services know together. Tests read and change it directly. */
export class CloudState {
  readonly accounts: CloudAccount[] = [];
  readonly experts: object[] = [];
  readonly wallets = new Map<string, Wallet>();
  /** By phone number, the latest that was sent. */
  readonly smsCodes = new Map<string, string>();
  readonly smsSent = new Signal<{ phone: string; code: string }>();
  /** By their codes. */
  readonly advisors = new Map([
    ["W100", { Name: "王建国", Sex: "男", Mobile: "13800138000", Wechat: "wjg-trade" }],
    ["L200", { Name: "李晓雯", Sex: "女", Mobile: "13900139000", Wechat: "xiaowen_li" }],
  ]);
  /** What dictation understands. */
  readonly dictation = new KnownSentences();
  readonly #knowledge = new Map<CloudAccount, StoredKnowledge>();
  /** The base address of the hosted models. */
  modelAddress = "http://127.0.0.1:9/v1";

  addAccount(details: Partial<CloudAccount> = {}): CloudAccount {
    const number = this.accounts.length + 1;
    const account = {
      loginName: `trader${number}`,
      password: `pw-${randomUUID()}`,
      name: `Trader ${number}`,
      code: `A${1000 + number}`,
      skillKey: `skill-${randomUUID()}`,
      ...details,
    };
    this.accounts.push(account);
    return account;
  }

  knowledgeOf(account: CloudAccount): StoredKnowledge {
    const knowledge = this.#knowledge.get(account) ?? new StoredKnowledge();
    this.#knowledge.set(account, knowledge);
    return knowledge;
  }

  addWallet(details: Partial<Wallet> = {}): Wallet {
    const wallet = {
      key: `sk-${randomUUID()}`,
      models: ["hosted-fast", "hosted-smart"],
      granted: TOP_UP_QUOTA,
      used: 0,
      expiresAt: 0,
      calls: [],
      recharges: [],
      ...details,
    };
    this.wallets.set(wallet.key, wallet);
    return wallet;
  }

  /** Ends the account's earlier sign-in, as one on another device does. */
  signIn(account: CloudAccount): string {
    account.token = `token-${randomUUID()}`;
    return account.token;
  }

  /** Activates the hosted models, or tops them up. */
  pay(account: CloudAccount): void {
    const ChangeType = account.wallet ? "Increase" : "Create";
    account.wallet ??= this.addWallet({ granted: 0 });
    const { wallet } = account;
    const OldQuota = wallet.granted - wallet.used;
    wallet.granted += TOP_UP_QUOTA;
    const CreateTime = new Date().toLocaleString("sv-SE");
    wallet.recharges.unshift({
      ChangeQuota: TOP_UP_QUOTA,
      OldQuota,
      NewQuota: OldQuota + TOP_UP_QUOTA,
      ChangeType,
      CreateTime,
    });
  }
}
