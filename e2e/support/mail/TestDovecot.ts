import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { connect } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { freePort } from "../freePort.ts";
import { lacks } from "../systemPackages.ts";
import { until } from "../TestHost.ts";
import type { TestCertificate } from "./TestCertificate.ts";

const PROGRAM = "/usr/sbin/dovecot";

/** For `skipIf`. From 2.4 on the configuration has another syntax. */
export function lacksDovecot(): boolean {
  if (lacks("dovecot-imapd", "openssl")) return true;
  const version = execFileSync(PROGRAM, ["--version"], { encoding: "utf8" }).trim();
  if (version.startsWith("2.3.")) return false;
  const reason = `the mail tests need Dovecot 2.3, not ${version}`;
  if (process.env.CI === "true") throw new Error(reason);
  console.warn(`Tests are skipped: ${reason}`);
  return true;
}

/** Dovecot refuses to keep mail as root. */
const user = userInfo();
const owner = user.uid === 0 ? { uid: 65534, gid: 65534 } : user;

interface Options {
  /** Every name logs in with it, also as an XOAUTH2 token. */
  password: string;
  /** Without one, the server offers no encryption at all. */
  certificate?: TestCertificate;
  /** All that it says it can do; for an old server. */
  capability?: string;
}

/** A real IMAP server in a temporary folder. Each address has a mailbox of its own, with 已发送 and 客户. */
export class TestDovecot {
  tlsPort = 0;
  starttlsPort = 0;
  readonly #folder = mkdtempSync(join(tmpdir(), "tavo-imap-"));
  readonly #options: Options;
  #process: ChildProcess | undefined;
  #delivered = 0;

  private constructor(options: Options) {
    this.#options = options;
    chmodSync(this.#folder, 0o755);
    makeOwnFolder(join(this.#folder, "mail"));
  }

  static async start(options: Options): Promise<TestDovecot> {
    const dovecot = new TestDovecot(options);
    // Somebody else may take a port between the look and the start.
    for (let attempt = 0; attempt < 3; attempt++) {
      [dovecot.tlsPort, dovecot.starttlsPort] = await Promise.all([freePort(), freePort()]);
      if (await dovecot.#run()) return dovecot;
    }
    throw new Error(`Dovecot does not start:\n${dovecot.#log()}`);
  }

  /** Puts a message into the inbox; its UID is one above the last one's. */
  deliver(address: string, message: string | Buffer, receivedAt?: Date): void {
    const home = join(this.#folder, "mail", address);
    if (!existsSync(join(home, "new"))) {
      for (const folder of ["", "new", "cur", "tmp"]) makeOwnFolder(join(home, folder));
    }
    const name = `${1_700_000_000 + ++this.#delivered}.test`;
    const draft = join(home, "tmp", name);
    writeFileSync(draft, message);
    chownSync(draft, owner.uid, owner.gid);
    if (receivedAt) utimesSync(draft, receivedAt, receivedAt);
    renameSync(draft, join(home, "new", name));
  }

  /** As on servers that number by the time: to be called before the first message comes. */
  numberFrom(address: string, uid: number): void {
    const home = join(this.#folder, "mail", address);
    makeOwnFolder(home);
    const list = join(home, "dovecot-uidlist");
    writeFileSync(list, `3 V1700000000 N${uid}\n`);
    chownSync(list, owner.uid, owner.gid);
  }

  /** As after a repair of the server: the inbox's UIDs begin anew with the oldest mail that is still there. */
  async renumber(address: string): Promise<void> {
    await this.kill();
    const home = join(this.#folder, "mail", address);
    for (const name of readdirSync(home))
      if (/^dovecot[.-](index|uidlist)/.test(name)) rmSync(join(home, name));
    await this.restart();
  }

  /** Oldest first, as the files on the server's disk say. `folder` is the name there, in modified UTF-7. */
  stored(address: string, folder = ""): { isSeen: boolean }[] {
    const place = join(this.#folder, "mail", address, folder && `.${folder}`);
    const names = ["new", "cur"].flatMap((part) => readdirSync(join(place, part)));
    return names.sort().map((name) => ({ isSeen: /:2,.*S/.test(name) }));
  }

  /** Successful or not: how often a name has been given to the server. */
  logins(address: string): number {
    const lines = this.#log().split("\n");
    return lines.filter((line) => line.includes("imap-login") && line.includes(`user=<${address}>`)).length;
  }

  /** Its connections stay open and get no answer, until it is thawed or killed. */
  freeze(): void {
    this.#signal("SIGSTOP");
  }

  thaw(): void {
    this.#signal("SIGCONT");
  }

  async kill(): Promise<void> {
    if (!this.#process) return;
    const ended = once(this.#process, "exit");
    this.#signal("SIGKILL");
    this.#process = undefined;
    await ended;
  }

  /** After `kill`: on the same ports, with the same mail. */
  async restart(): Promise<void> {
    // The ports are free only once the last of the killed processes is gone.
    await until(() => this.#run());
  }

  async stop(): Promise<void> {
    await this.kill();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }

  async #run(): Promise<boolean> {
    const path = join(this.#folder, "dovecot.conf");
    writeFileSync(path, this.#configuration());
    rmSync(join(this.#folder, "run", "master.pid"), { force: true });
    // In a process group of its own, so that one signal reaches all its helpers.
    const process = spawn(PROGRAM, ["-F", "-c", path], { detached: true, stdio: "ignore" });
    await until(async () => process.exitCode !== null || (await greets(this.starttlsPort)));
    if (process.exitCode === null) this.#process = process;
    return process.exitCode === null;
  }

  #signal(signal: NodeJS.Signals): void {
    if (this.#process?.pid) process.kill(-this.#process.pid, signal);
  }

  #log(): string {
    const path = join(this.#folder, "log");
    return existsSync(path) ? readFileSync(path, "utf8") : "";
  }

  #configuration(): string {
    const folder = this.#folder;
    const { password, certificate, capability } = this.#options;
    const encryption = certificate
      ? `ssl = required\nssl_cert = <${certificate.certPath}\nssl_key = <${certificate.keyPath}`
      : "ssl = no";
    const group = () => execFileSync("id", ["-gn"], { encoding: "utf8" }).trim();
    const users =
      user.uid === 0
        ? ""
        : `default_internal_user = ${user.username}\ndefault_login_user = ${user.username}\ndefault_internal_group = ${group()}`;
    return `
      base_dir = ${folder}/run
      state_dir = ${folder}/state
      log_path = ${folder}/log
      protocols = imap
      listen = 127.0.0.1
      ${encryption}
      ${users}
      ${capability ? `imap_capability = ${capability}` : ""}
      auth_mechanisms = plain login xoauth2
      auth_failure_delay = 0
      mail_location = maildir:${folder}/mail/%u
      mail_fsync = never
      # As much as the standard asks for.
      imap_max_line_length = 8000
      first_valid_uid = 1
      passdb {
        driver = static
        args = password=${password} nodelay=y
      }
      userdb {
        driver = static
        args = uid=${owner.uid} gid=${owner.gid} home=${folder}/mail/%u
      }
      service anvil {
        chroot =
        # Else wrong passwords slow later logins down.
        unix_listener anvil-auth-penalty {
          mode = 0
        }
      }
      service imap-login {
        chroot =
        inet_listener imap {
          port = ${this.starttlsPort}
        }
        inet_listener imaps {
          port = ${certificate ? this.tlsPort : 0}
        }
      }
      namespace inbox {
        inbox = yes
        mailbox 已发送 {
          auto = create
        }
        mailbox 客户 {
          auto = create
        }
      }
    `;
  }
}

function makeOwnFolder(path: string): void {
  mkdirSync(path, { recursive: true });
  chownSync(path, owner.uid, owner.gid);
}

function greets(port: number): Promise<boolean> {
  const socket = connect(port, "127.0.0.1").setTimeout(2000);
  return new Promise<boolean>((resolve) => {
    socket.on("data", (greeting) => resolve(greeting.includes("ready")));
    for (const event of ["error", "close", "timeout"]) socket.on(event, () => resolve(false));
  }).finally(() => socket.destroy());
}
