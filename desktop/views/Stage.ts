import type { Rectangle } from "../../shared/Rectangle.ts";
import type { ViewAnswer, ViewQuestion } from "../../shared/webViews.ts";
import type { StageInput, StageNews } from "../../shared/windowLayers.ts";
import type { AppWindow } from "../window/AppWindow.ts";
import { PageControls } from "./PageControls.ts";
import { Screencast } from "./Screencast.ts";
import type { View, ViewStage } from "./View.ts";
import { WebView } from "./WebView.ts";

interface OpenQuestion {
  question: ViewQuestion;
  settle(answer?: ViewAnswer): void;
}

/** Shows one web view in a window: streams its pictures to the window's page and passes the user's input back. */
export class Stage implements ViewStage {
  readonly #window: AppWindow;
  readonly #questions = new Map<number, OpenQuestion>();
  #view: WebView | undefined;
  /** The view is hidden but will be shown again soon. Until then, its page's dialogs and permission requests wait. */
  #isCovered = false;
  #bounds: Rectangle | undefined;
  /**
   * Increases each time the stage gets another view or none. Late input for an earlier view has an older number and is
   * dropped.
   */
  #showing = 0;
  #screencast: Screencast | undefined;
  #controls: PageControls | undefined;
  #nextQuestion = 1;
  /**
   * Whether the script that draws the stage runs in the window's page. Nothing is sent before that; then it gets the
   * whole state.
   */
  #connected = false;
  #wantsFocus = false;

  constructor(window: AppWindow) {
    this.#window = window;
    window.handle("stage:drawn", (number: number) => this.#screencast?.drawn(number));
    window.handle("stage:input", (showing: number, input: StageInput) => {
      if (showing === this.#showing) this.#controls?.take(input);
    });
    window.handle("stage:answer", (id: number, answer: ViewAnswer) =>
      this.#questions.get(id)?.settle(answer),
    );
    window.stateChanged.on(() => this.#stream());
    window.pageChanged.on(() => {
      this.#connected = false;
      this.#stream();
      if (this.#view) void this.#connect();
    });
  }

  get view(): View | undefined {
    return this.#isCovered ? undefined : this.#view;
  }

  show(view: View): void {
    if (view === this.#view) {
      this.#cover(false);
      return;
    }
    this.#release();
    if (view instanceof WebView && !view.isClosed) {
      view.audience?.leave();
      this.#view = view;
      view.audience = {
        ask: (question, withdrawn) => this.#ask(question, withdrawn),
        withdrawQuestions: () => this.#withdrawQuestions(),
        readClipboard: () => this.#window.evaluate<string>("navigator.clipboard.readText().catch(() => '')"),
        followPage: () => this.#followPage(),
        leave: () => this.hide(),
      };
    }
    this.#place();
    this.#followPage();
    if (!this.#connected) void this.#connect();
  }

  hide(returning?: View): void {
    if (!this.#view) return;
    if (returning === this.#view) {
      this.#cover(true);
      return;
    }
    this.#release();
    this.#place();
    this.#followPage();
  }

  #cover(isCovered: boolean): void {
    if (isCovered === this.#isCovered) return;
    this.#isCovered = isCovered;
    this.#place();
    this.#stream();
  }

  #release(): void {
    this.#withdrawQuestions();
    if (this.#view) this.#view.audience = undefined;
    this.#view = undefined;
    this.#isCovered = false;
    this.#wantsFocus = false;
    this.#showing++;
  }

  setBounds(bounds: Rectangle): void {
    if (bounds.width <= 0 || bounds.height <= 0) return;
    this.#bounds = bounds;
    this.#place();
    this.#stream();
  }

  focus(): void {
    this.#wantsFocus = this.#view !== undefined;
    this.#place();
  }

  async #connect(): Promise<void> {
    try {
      await this.#window.withLayers();
    } catch {
      // The window's page was replaced meanwhile. `pageChanged` reports the next one.
      return;
    }
    if (this.#connected) return;
    this.#connected = true;
    this.#place();
    for (const [id, { question }] of this.#questions) this.#tell({ kind: "question", id, question });
    this.#stream();
  }

  #tell(news: StageNews): void {
    if (this.#connected) this.#window.send("stage", { ...news, showing: this.#showing });
  }

  #place(): void {
    const bounds = this.view && this.#bounds;
    this.#tell({ kind: "place", bounds });
    if (!this.#wantsFocus || !bounds || !this.#connected) return;
    this.#wantsFocus = false;
    this.#tell({ kind: "focus" });
  }

  #followPage(): void {
    this.#controls?.stop();
    this.#screencast?.stop();
    this.#screencast = undefined;
    const view = this.#view;
    const scale = () => this.#window.state?.scale ?? 1;
    this.#controls = view?.page && new PageControls(view, view.page, scale, (hint) => this.#tell(hint));
    this.#stream();
  }

  /** Starts or stops the pictures: they are streamed only while the view can be seen. */
  #stream(): void {
    const { state } = this.#window;
    const view = this.#view;
    const bounds = this.#bounds;
    if (view && bounds && state)
      void view.fill({ width: bounds.width, height: bounds.height, scale: state.scale });
    if (view?.page && bounds && this.#connected && state && !state.hidden && !this.#isCovered) {
      this.#screencast ??= new Screencast(view.page, (picture) => this.#tell(picture));
    } else {
      this.#screencast?.stop();
      this.#screencast = undefined;
    }
  }

  #withdrawQuestions(): void {
    for (const { settle } of this.#questions.values()) settle();
  }

  #ask(question: ViewQuestion, withdrawn: AbortSignal): Promise<ViewAnswer | undefined> {
    const id = this.#nextQuestion++;
    return new Promise((resolve) => {
      const withdraw = () => settle();
      const settle = (answer?: ViewAnswer) => {
        this.#questions.delete(id);
        withdrawn.removeEventListener("abort", withdraw);
        this.#tell({ kind: "withdraw", id });
        resolve(answer);
      };
      withdrawn.addEventListener("abort", withdraw);
      this.#questions.set(id, { question, settle });
      this.#tell({ kind: "question", id, question });
    });
  }
}
