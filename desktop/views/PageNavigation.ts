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
  /** The browser's id for this load. Unknown until it has answered "Page.navigate". */
  loaderId?: string;
  /**
   * The ids of loads whose documents have arrived since this one began. A document can arrive before the browser's
   * answer names its `loaderId`.
   */
  arrived: Set<string>;
  end(error?: LoadError): void;
}

export interface NavigationRules {
  allows(url: string): boolean;
  /** Whether a question to the user is open. The load then waits for him, and its time limit doesn't count. */
  isAsking(): boolean;
}

const BLANK = "about:blank";
const HUNG_MS = 10_000;
const DOWNLOAD_START_MS = 5000;
/** Resolves when the page has done all that was waiting to run, or after 300 ms, since some pages are never done. */
const LAST_TASK = `new Promise((done) => {
  scheduler.postTask(done, { priority: "background" });
  setTimeout(done, 300);
})`;
/** Stands for a load's `loaderId` when the browser only moves to another `#fragment` of the same document. */
const SAME_DOCUMENT = "";

/** Tracks the address, history and loading state of a page's top frame, and carries out loads. */
export class PageNavigation {
  readonly started = new Signal();
  readonly changed = new Signal();
  readonly failed = new Signal<LoadError>();
  /** The page was told to go elsewhere, but hangs and doesn't answer. */
  readonly hung = new Signal();
  title = "";
  lastArrival = Number.NEGATIVE_INFINITY;
  /** The user or a program has typed something into the current document. */
  hasEntries = false;
  hasUserEntries = false;
  isLoading = false;
  /** The address that the page was last told to load, until its first document has arrived. */
  firstAddress: string | undefined;

  /** The user has typed something into this document or an earlier one of this page. */
  #wasWrittenIn = false;
  readonly #session: DevToolsSession;
  readonly #rules: NavigationRules;
  /** The address of the current document. Empty before the first one. */
  #documentUrl = "";
  /** The address of a load that has not brought a document yet, or has failed to. */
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

  /** Whether the current document is the one at `url`. If not, the browser's own reload would load another address. */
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

  /**
   * The browser has restored typed text together with a document. If the user has never typed in this page, the text
   * came from a program and doesn't count as his.
   */
  noteRestoredEntry(): void {
    this.hasEntries = true;
    this.hasUserEntries = this.#wasWrittenIn;
  }

  noteDownload(): void {
    this.#load?.download.resolve();
  }

  setTitle(title: string): void {
    // After a failed load the browser shows an error page, whose title is not the site's.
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
        // The browser has refused the address. If the page itself has ended instead, `session.ended` ends the load.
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
    // No document will come, so the address goes back to that of the current one. If there is none yet, the wanted
    // address stays, so that a reload tries it again. The address of a download doesn't stay: a reload would download
    // once more.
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
      // The time for the load is up. But the server has answered, so it is the page that hangs.
      this.hung.emit();
      return;
    }
    this.stop();
    this.#fail(new LoadError("ERR_TIMED_OUT", load.url));
  }

  /** Ends a load that failed without an error page from the browser. */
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
      // `bridge/viewPage/links.ts` prevents most navigations to forbidden addresses. This leaves one that got through.
      void this.#leaveRefusedAddress();
      return;
    }
    this.lastArrival = performance.now();
    this.#documentUrl = unreachableUrl ?? url + urlFragment;
    // On a slow computer, the empty document of a new page can arrive when the page has already been told to load an
    // address. That address stays the wanted one: it has yet to arrive.
    const load = this.#load;
    const isTooEarly = url === BLANK && load !== undefined && load.url !== BLANK && !hasArrived(load);
    if (!isTooEarly) this.#wantedUrl = undefined;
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
    // The history of every page begins with the empty page that it was created with. The user can't go back to that.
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

  /** Resolves when the load has begun. The page may first ask the user whether to leave, and then stay. */
  async #setOut(method: string, params?: Record<string, unknown>): Promise<void> {
    const { promise: begun, resolve } = Promise.withResolvers<void>();
    // If a load is already under way, the browser doesn't report the start of another.
    if (this.isLoading) resolve();
    const stopListening = this.started.on(resolve);
    await sendToPage(this.#session, method, params);
    await withinLimit(Promise.race([begun, this.#session.ended]), HUNG_MS, "It stays").catch(() => {});
    stopListening();
  }

  /**
   * Reports `hung` if the current page doesn't answer. A script that never ends would also block the next page of the
   * same site, since both share a process.
   */
  #watchForHang(): void {
    // While the browser waits for the next page's server, the current page answers no commands, even if it isn't hung.
    // So don't test it then.
    if (this.#awaitsServer || !this.hasDocument) return;
    clearTimeout(this.#hang);
    const hang = setTimeout(
      () => (this.#rules.isAsking() ? hang.refresh() : this.hung.emit()),
      HUNG_MS,
    ).unref();
    this.#hang = hang;
    // Any answer shows that the page isn't hung. If the next document arrives first, this command fails, and `#arrive`
    // clears the timer.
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
    // While the browser waits for the next page's server, the current page doesn't run this script. So `settle` also
    // stops waiting when a load begins.
    const done = this.#session.send("Runtime.evaluate", { expression: LAST_TASK, awaitPromise: true });
    await Promise.race([begun, withinLimit(done, HUNG_MS, "The page is busy")]).catch(() => {});
    stopListening();
    // Once the browser answers this, it has also reported every load that it had begun before.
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

/** An address that failed with https and was then opened with http. Going back must skip the failure. */
function isFailedTry(
  { url, userTypedURL }: Protocol.Page.NavigationEntry,
  next: Protocol.Page.NavigationEntry | undefined,
): boolean {
  return !userTypedURL && url.startsWith("https:") && next?.userTypedURL === url.replace("https:", "http:");
}
