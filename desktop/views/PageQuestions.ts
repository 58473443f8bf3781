import type { Protocol } from "devtools-protocol";
import { Signal } from "../../shared/Signal.ts";
import type { SitePermission, ViewAnswer, ViewQuestion } from "../../shared/webViews.ts";
import type { DevToolsConnection, DevToolsSession } from "../browser/DevToolsConnection.ts";
import type { Frame, PageFrames } from "./PageFrames.ts";
import type { AnsweredDialog } from "./View.ts";
import type { LoginAsker } from "./ViewProcess.ts";

/** What a page's questions need to know of the view: who can answer them, and what he allows. */
export interface PageAttendant {
  /** Resolves with undefined when no user sees the page, or when the question is withdrawn. */
  ask(question: ViewQuestion, withdrawn: AbortSignal): Promise<ViewAnswer | undefined>;
  isWatching(): boolean;
  /** Whether the user has written something in the page that leaving would lose. */
  isWriting(): boolean;
  permit(origin: string, permission: SitePermission): Promise<boolean>;
  readClipboard(): Promise<string | undefined>;
}

const browserPermissions: Record<Exclude<SitePermission, "clipboard">, string> = {
  location: "geolocation",
  notifications: "notifications",
  camera: "camera",
  microphone: "microphone",
};

/**
 * Puts a page's dialogs and requests for passwords and permissions to the user. The headless browser would show them
 * where nobody sees them, and wait for ever.
 */
export class PageQuestions {
  /** A dialog was answered without asking anybody. */
  readonly dialogAnswered = new Signal<AnsweredDialog>();
  readonly #connection: DevToolsConnection;
  readonly #session: DevToolsSession;
  readonly #frames: PageFrames;
  readonly #attendant: PageAttendant;
  /** Withdraws open questions about the current document. Aborted when that is replaced. */
  #document = new AbortController();
  #dialog = new AbortController();
  /** Withdraws open password dialogs. Aborted when the document is replaced or a load is stopped. */
  #passwords = new AbortController();
  readonly #logins = new Map<string, ReturnType<LoginAsker["askLogin"]>>();
  #open = 0;
  #isTellingOfPrint = false;

  constructor(
    connection: DevToolsConnection,
    session: DevToolsSession,
    frames: PageFrames,
    attendant: PageAttendant,
  ) {
    this.#connection = connection;
    this.#session = session;
    this.#frames = frames;
    this.#attendant = attendant;
    session.on<Protocol.Page.JavascriptDialogOpeningEvent>(
      "Page.javascriptDialogOpening",
      (dialog) => void this.#answerDialog(dialog),
    );
    session.on("Page.javascriptDialogClosed", () => this.#dialog.abort());
    session.on<Protocol.Network.LoadingFailedEvent>("Network.loadingFailed", ({ type, canceled }) => {
      if (type === "Document" && canceled) this.#withdrawPasswords();
    });
    session.on("Runtime.executionContextsCleared", () => {
      this.#document.abort();
      this.#document = new AbortController();
      this.#withdrawPasswords();
    });
    void session.ended.then(() => {
      this.#document.abort();
      this.#dialog.abort();
      this.#withdrawPasswords();
    });
    frames.reported.on(({ frame, report }) => {
      if (report.kind === "permission") void this.#decide(frame, report.id, report.permissions);
      if (report.kind === "print") void this.#refuseToPrint(frame);
    });
  }

  get isAsking(): boolean {
    return this.#open > 0;
  }

  /** For questions that the program, not the page, asks about the current document. */
  get documentGone(): AbortSignal {
    return this.#document.signal;
  }

  async askPermission(site: string, permission: SitePermission): Promise<boolean | undefined> {
    const answer = await this.#attendant.ask({ kind: "permission", site, permission }, this.#document.signal);
    return answer?.accepted;
  }

  async #ask(question: ViewQuestion, withdrawn: AbortSignal): Promise<ViewAnswer | undefined> {
    this.#open++;
    try {
      return await this.#attendant.ask(question, withdrawn);
    } finally {
      this.#open--;
    }
  }

  async #answerDialog({ type, url, message, defaultPrompt }: Protocol.Page.JavascriptDialogOpeningEvent) {
    const site = URL.parse(url)?.origin.replace(/^null$/, "") || url;
    const kind = type === "beforeunload" ? "leave" : type;
    const question: ViewQuestion =
      kind === "leave"
        ? { kind, site }
        : kind === "prompt"
          ? { kind, site, message, proposal: defaultPrompt ?? "" }
          : { kind, site, message };
    // If nobody sees the page, a program may leave it without a question, unless the user has written something there:
    // that he isn't looking doesn't mean that he agrees.
    const unasked = type === "beforeunload" && !this.#attendant.isWatching() && !this.#attendant.isWriting();
    this.#dialog = new AbortController();
    const { signal } = this.#dialog;
    const answer = await this.#ask(question, signal);
    if (signal.aborted) return;
    const accept = answer?.accepted ?? unasked;
    this.#session.post("Page.handleJavaScriptDialog", { accept, promptText: answer?.texts[0] ?? "" });
    if (!answer) this.dialogAnswered.emit({ kind, message, accepted: accept });
  }

  async #refuseToPrint({ origin }: Frame): Promise<void> {
    if (this.#isTellingOfPrint) return;
    this.#isTellingOfPrint = true;
    await this.#ask({ kind: "print", site: origin }, this.#document.signal);
    this.#isTellingOfPrint = false;
  }

  /** Several requests of a page that need the same password share one dialog. */
  askLogin(site: string): ReturnType<LoginAsker["askLogin"]> {
    const open = this.#logins.get(site);
    if (open) return open;
    const login = this.#ask({ kind: "password", site }, this.#passwords.signal).then((answer) => {
      this.#logins.delete(site);
      const [username = "", password = ""] = answer?.texts ?? [];
      return answer?.accepted ? { username, password } : undefined;
    });
    this.#logins.set(site, login);
    return login;
  }

  #withdrawPasswords(): void {
    this.#passwords.abort();
    this.#passwords = new AbortController();
  }

  /**
   * Asks for the permissions and grants them in the browser. The page's call goes on either way: the browser itself
   * refuses what was not granted here.
   */
  async #decide(frame: Frame, id: number, permissions: SitePermission[]): Promise<void> {
    const { origin } = frame;
    let clipboard: string | undefined;
    try {
      // A frame of another site can't ask in the name of the page. It only has the permissions that the page has and
      // shares with it.
      if (!/^https?:/.test(origin) || origin !== this.#frames.top?.origin) return;
      for (const permission of permissions) {
        if (!(await this.#attendant.permit(origin, permission))) return;
        if (permission === "clipboard") clipboard = await this.#attendant.readClipboard();
        else {
          const name = browserPermissions[permission];
          await this.#connection.send("Browser.setPermission", {
            permission: { name },
            setting: "granted",
            origin,
          });
        }
      }
    } catch {
      // The browser refused to grant the permission, or the page is gone. Either way it wasn't granted.
    } finally {
      await this.#frames.call(frame, "permitted", id, clipboard ?? null);
    }
  }
}
