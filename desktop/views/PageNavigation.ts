import type { Protocol } from "devtools-protocol";
import { Signal } from "../../shared/Signal.ts";
import { type DevToolsSession, EndedError } from "../browser/DevToolsConnection.ts";
import { withinLimit } from "../system/withinLimit.ts";
import { LoadError } from "./LoadError.ts";
import { sendToPage } from "./sendToPage.ts";

interface Load {
  url: string;
  /** Resolves when the page begins a download. */
  download: PromiseWithResolvers<void>;
  /** Known once the browser has answered. */
  loaderId?: string;
  /** The loaders whose documents have arrived meanwhile; the browser's answer can come after them. */
  arrived: Set<string>;
  end(error?: LoadError): void;
}

export interface NavigationRules {
  allows(url: string): boolean;
  /** The load waits for the user then, not for the server. */
  isAsking(): boolean;
}

const BLANK = "about:blank";
const HUNG_MS = 10_000;
const DOWNLOAD_START_MS = 5000;
/** After everything else that the page has to do by now. Some always have more to do. */
const LAST_TASK = `new Promise((done) => {
  scheduler.postTask(done, { priority: "background" });
  setTimeout(done, 300);
})`;
/** In place of a loader, for a move to another fragment. */
const SAME_DOCUMENT = "";

/** Where the top frame of one page is, and the load that it was told to make. */
export class PageNavigation {
  readonly started = new Signal();
  readonly changed = new Signal();
  readonly failed = new Signal<LoadError>();
  /** The page was told to go elsewhere, and does not answer. */
  readonly hung = new Signal();
  title = "";
  lastArrival = Number.NEGATIVE_INFINITY;
  /** Something was typed into the document in the frame. */
  hasEntries = false;
  hasUserEntries = false;
  isLoading = false;
  /** What it was last told to load, until a first document has come. */
  firstAddress: string | undefined;

  /** By the user, in this document or an earlier one. */
  #wasWrittenIn = false;
  readonly #session: DevToolsSession;
  readonly #rules: NavigationRules;
  /** Of the document in the frame; empty before the first. */
  #documentUrl = "";
  /** An address that has brought no document, so far or at all. */
  #wantedUrl: string | undefined;
  #failure: LoadError | undefined;
  #networkError = "";
  #awaitsServer = false;
  #hang: NodeJS.Timeout | undefined;
  #load: Load | undefined;
  #history: { before?: number | undefined; after?: number | undefined } = {};

  constructor(session: DevToolsSession, topId: string, rules: NavigationRules) {
    this.#session = session;
    this.#rules = rules;
    const inTop = <Event extends { frameId: string }>(method: string, listener: (event: Event) => void) =>
      session.on<Event>(method, (event) => event.frameId === topId && listener(event));
    inTop("Page.frameStartedLoading", () => this.#start());
    inTop("Page.frameStoppedLoading", () => void this.#finish());
    inTop<Protocol.Page.NavigatedWithinDocumentEvent>("Page.navigatedWithinDocument", ({ url }) => {
      if (this.#failure) return;
      this.#documentUrl = url;
      this.#load?.arrived.add(SAME_DOCUMENT);
      void (this.isLoading ? this.#readHistory() : this.#finish());
    });
    session.on<Protocol.Page.FrameNavigatedEvent>("Page.frameNavigated", ({ frame }) => {
      if (frame.id === topId) this.#arrive(frame);
    });
    session.on<Protocol.Network.LoadingFailedEvent>(
      "Network.loadingFailed",
      ({ type, errorText, canceled }) => {
        if (type === "Document" && !canceled) this.#networkError = errorText;
      },
    );
    void session.ended.then(() => {
      clearTimeout(this.#hang);
      this.#load?.end(new LoadError("ERR_ABORTED", this.url));
    });
  }

  get url(): string {
    return this.#wantedUrl ?? this.#documentUrl;
  }

  get hasDocument(): boolean {
    return this.#documentUrl !== "";
  }

  /** Whether the frame holds what its address names, so that the browser can load that again. */
  get isAtItsAddress(): boolean {
    return this.#wantedUrl === undefined;
  }

  get isLeaving(): boolean {
    return this.#awaitsServer;
  }

  get canGoBack(): boolean {
    return this.#history.before !== undefined;
  }

  get canGoForward(): boolean {
    return this.#history.after !== undefined;
  }

  noteUserEntry(): void {
    this.hasEntries = true;
    this.hasUserEntries = true;
    this.#wasWrittenIn = true;
  }

  /** The browser has brought back a text with its document: a program's, where the user has written in none. */
  noteRestoredEntry(): void {
    this.hasEntries = true;
    this.hasUserEntries = this.#wasWrittenIn;
  }

  noteDownload(): void {
    this.#load?.download.resolve();
  }

  setTitle(title: string): void {
    // The browser's own page about a failure has a title too.
    if (this.#failure || title === this.title) return;
    this.title = title;
    this.changed.emit();
  }

  load(url: string, limitMs: number): Promise<void> {
    this.#load?.end(new LoadError("ERR_ABORTED", this.#load.url));
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const timer = setTimeout(() => (this.#rules.isAsking() ? timer.refresh() : this.#giveUp(load)), limitMs);
    const load: Load = {
      url,
      download: Promise.withResolvers(),
      arrived: new Set(),
      end: (error) => {
        clearTimeout(timer);
        if (this.#load === load) this.#load = undefined;
        if (error) reject(error);
        else resolve();
      },
    };
    this.#load = load;
    this.#wantedUrl = url;
    if (!this.hasDocument) this.firstAddress = url;
    this.#watchForHang();
    this.#awaitsServer = true;
    this.#session.send<Protocol.Page.NavigateResponse>("Page.navigate", { url }).then(
      (answer) => this.#load === load && this.#takeAnswer(load, answer),
      (error) => {
        // The end of a page ends its load too.
        if (this.#load === load && !(error instanceof EndedError))
          this.#fail(new LoadError("ERR_INVALID_URL", url));
      },
    );
    return promise;
  }

  #takeAnswer(load: Load, { loaderId, errorText, isDownload }: Protocol.Page.NavigateResponse): void {
    if (!isDownload && errorText !== "net::ERR_ABORTED") {
      load.loaderId = loaderId ?? SAME_DOCUMENT;
      if (!loaderId) this.#wantedUrl = undefined;
      if (!this.isLoading) void this.#finish();
      return;
    }
    this.#awaitsServer = false;
    // No other document comes. A first address stays, to be tried again, unless that would repeat a download.
    if (this.hasDocument && this.#documentUrl !== BLANK) this.#wantedUrl = undefined;
    else if (isDownload) this.#wantedUrl = BLANK;
    this.changed.emit();
    const end = () => load.end(new LoadError("ERR_ABORTED", load.url));
    if (isDownload) withinLimit(load.download.promise, DOWNLOAD_START_MS, "No download").then(end, end);
    else end();
  }

  #giveUp(load: Load): void {
    if (hasArrived(load)) {
      load.end(this.#failure);
      return;
    }
    if (load.loaderId !== undefined) {
      // The server has answered.
      this.hung.emit();
      return;
    }
    this.stop();
    this.#fail(new LoadError("ERR_TIMED_OUT", load.url));
  }

  /** A failure that brings no document. */
  #fail(error: LoadError): void {
    const load = this.#load;
    this.#load = undefined;
    this.#failure = error;
    this.title = "";
    this.isLoading = false;
    this.#awaitsServer = false;
    this.failed.emit(error);
    this.changed.emit();
    load?.end(error);
  }

  #start(): void {
    this.isLoading = true;
    this.#awaitsServer = true;
    this.started.emit();
    this.changed.emit();
  }

  #arrive({ url, urlFragment = "", unreachableUrl, loaderId }: Protocol.Page.Frame): void {
    clearTimeout(this.#hang);
    this.#load?.arrived.add(loaderId);
    this.#awaitsServer = false;
    if (!this.#rules.allows(unreachableUrl ?? url)) {
      // Our script in the page stops most of these before they begin.
      void this.#leaveRefusedAddress();
      return;
    }
    this.lastArrival = performance.now();
    this.#documentUrl = unreachableUrl ?? url + urlFragment;
    this.#wantedUrl = undefined;
    this.firstAddress = undefined;
    this.title = "";
    this.hasEntries = false;
    this.hasUserEntries = false;
    this.#failure = unreachableUrl ? new LoadError(this.#networkError, unreachableUrl) : undefined;
    if (this.#failure) this.failed.emit(this.#failure);
    this.changed.emit();
    void this.#readHistory();
  }

  async #leaveRefusedAddress(): Promise<void> {
    this.stop();
    await this.#readHistory();
    if (this.canGoBack) await this.go("before");
    else this.#session.post("Page.navigate", { url: BLANK });
  }

  async #finish(): Promise<void> {
    this.isLoading = false;
    this.#awaitsServer = false;
    const load = this.#load;
    const done = load !== undefined && hasArrived(load);
    const failure = this.#failure;
    await this.#readHistory();
    if (done) load.end(failure);
  }

  async #readHistory(): Promise<void> {
    const history = await sendToPage<Protocol.Page.GetNavigationHistoryResponse>(
      this.#session,
      "Page.getNavigationHistory",
    );
    if (!history) return;
    const { currentIndex, entries } = history;
    const places = entries.filter(
      (entry, index) => index === currentIndex || !isFailedTry(entry, entries[index + 1]),
    );
    const place = places.findIndex(({ id }) => id === entries[currentIndex]?.id);
    // Every page begins as an empty one, which is nowhere to go back to.
    const first = places[0]?.url === BLANK ? 1 : 0;
    this.#history = {
      before: place > first ? places[place - 1]?.id : undefined,
      after: places[place + 1]?.id,
    };
    this.changed.emit();
  }

  async reload(): Promise<void> {
    this.#watchForHang();
    await this.#setOut("Page.reload");
  }

  /** Resolves when the load has begun. The page may have a question first, and stay. */
  async #setOut(method: string, params?: Record<string, unknown>): Promise<void> {
    const { promise: begun, resolve } = Promise.withResolvers<void>();
    // While a load is under way, the browser tells of no further start.
    if (this.isLoading) resolve();
    const stopListening = this.started.on(resolve);
    await sendToPage(this.#session, method, params);
    await withinLimit(Promise.race([begun, this.#session.ended]), HUNG_MS, "It stays").catch(() => {});
    stopListening();
  }

  /** The next page of the same site would wait for ever behind a script that never ends. */
  #watchForHang(): void {
    // The browser holds back questions to a page while its server is asked for the next.
    if (this.#awaitsServer || !this.hasDocument) return;
    clearTimeout(this.#hang);
    const hang = setTimeout(
      () => (this.#rules.isAsking() ? hang.refresh() : this.hung.emit()),
      HUNG_MS,
    ).unref();
    this.#hang = hang;
    // The question fails when the next document replaces this one. Then its arrival shows that the page lives.
    this.#session.send("Runtime.evaluate", { expression: "0" }).then(
      () => clearTimeout(hang),
      () => {},
    );
  }

  async go(direction: "before" | "after"): Promise<boolean> {
    this.#watchForHang();
    await this.#readHistory();
    const entryId = this.#history[direction];
    if (entryId === undefined) return false;
    await this.#setOut("Page.navigateToHistoryEntry", { entryId });
    return true;
  }

  async settle(): Promise<void> {
    const { promise: begun, resolve } = Promise.withResolvers<void>();
    const stopListening = this.started.on(resolve);
    // The browser holds back questions to a page while its server is asked for the next.
    const done = this.#session.send("Runtime.evaluate", { expression: LAST_TASK, awaitPromise: true });
    await Promise.race([begun, withinLimit(done, HUNG_MS, "The page is busy")]).catch(() => {});
    stopListening();
    // The browser has told of every load that it knew of before it answers.
    await this.#session.send("Page.getNavigationHistory").catch(() => {});
  }

  stop(): void {
    const load = this.#load;
    void sendToPage(this.#session, "Page.stopLoading", {}, () => this.#load === load);
  }
}

function hasArrived({ loaderId, arrived }: Load): boolean {
  return loaderId !== undefined && arrived.has(loaderId);
}

/** An address that failed by https and was then opened by http: nobody wants to go back to the failure. */
function isFailedTry(
  { url, userTypedURL }: Protocol.Page.NavigationEntry,
  next: Protocol.Page.NavigationEntry | undefined,
): boolean {
  return !userTypedURL && url.startsWith("https:") && next?.userTypedURL === url.replace("https:", "http:");
}
