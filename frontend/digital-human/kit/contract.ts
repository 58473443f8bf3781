/** What a page may use of the kit. It is two classic scripts, so they meet at the page's globals. */
export interface MarlunGlobals {
  MarlunCore?: { InteractiveSession: new () => InteractiveSession };
  MarlunRender?: { initBottom: DrawLayer; initTop: DrawLayer };
  /** Set by the page before it uses the kit; without it the figure shows captions and is typed to. */
  MarlunSpeech?: MarlunSpeech;
}

export interface InteractiveSession {
  initDemonstration(options: DemonstrationOptions): Promise<Demonstration>;
  on(event: string, handler: (payload: unknown) => void): void;
  /** "onFinishOuted" comes when everything that was sent has been spoken. */
  lifecycle?: { on(event: string, handler: (payload: unknown) => void): void };
  /** Is spoken after what was sent before it. */
  sendToVirtual(text: string): void;
  interrupt?(): void;
  /** Opens the microphone, like the user's own press. */
  listen?(): void;
  disconnect?(): void;
  destroy?(): void;
}

export interface DemonstrationOptions {
  shareCode: string;
  displayInstanceId: string;
  layerType?: "bottom";
  /** What the user says goes to the page and is not answered by the platform. */
  interceptUserMessage: true;
  useTtsOnly?: boolean;
  enableMultimodalGesture?: boolean;
}

/** Goes unchanged to whatever draws the layer. */
export interface Demonstration {
  sceneConfig: unknown;
  shareInfo: unknown;
}

type DrawLayer = (
  element: HTMLElement,
  options: Demonstration & { interactiveSession: InteractiveSession },
) => void;

export interface MarlunSpeech {
  /** Fails when it takes too long: the figure waits for it. */
  synthesize(text: string, signal: AbortSignal): Promise<Blob>;
  /** Returns what ends it. */
  listen(handlers: ListeningHandlers): () => void;
}

/** When somebody spoke, in the milliseconds of `performance.now()`. */
export interface SpokenTime {
  from: number;
  to: number;
}

export interface ListeningHandlers {
  /** It hears from now on: opening the microphone takes a moment. */
  onReady: () => void;
  /** Somebody has begun to speak. */
  onStart: () => void;
  /** All that has been recognised of the utterance so far. */
  onText: (text: string, spoken: SpokenTime) => void;
  /** The utterance is over; the text is empty when nothing of it could be made out. */
  onEnd: (text: string, spoken?: SpokenTime) => void;
  /** Somebody was not heard, or can't be, for the reason given in the user's language; empty when that has passed. */
  onProblem: (reason: string) => void;
  /** It listens no more, for the reason given in the user's language. */
  onFailure: (reason: string) => void;
}
