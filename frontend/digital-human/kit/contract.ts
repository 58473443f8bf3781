/**
 * What a page may use of the avatar kit. The kit consists of two classic scripts, which can share things with the page
 * only through global variables.
 */
export interface MarlunGlobals {
  MarlunCore?: { InteractiveSession: new () => InteractiveSession };
  MarlunRender?: { initBottom: DrawLayer; initTop: DrawLayer };
  /**
   * Set by the page before it uses the kit. Without it the avatar cannot speak or hear: it shows its lines as captions,
   * and the user has to type.
   */
  MarlunSpeech?: MarlunSpeech;
}

export interface InteractiveSession {
  initDemonstration(options: DemonstrationOptions): Promise<Demonstration>;
  on(event: string, handler: (payload: unknown) => void): void;
  /** The event "onFinishOuted" comes when everything that was sent has been spoken. */
  lifecycle?: { on(event: string, handler: (payload: unknown) => void): void };
  /** Has the avatar say a text, after everything that was sent before. */
  sendToVirtual(text: string): void;
  interrupt?(): void;
  /** Opens the microphone, as if the user had pressed its button. */
  listen?(): void;
  disconnect?(): void;
  destroy?(): void;
}

export interface DemonstrationOptions {
  shareCode: string;
  displayInstanceId: string;
  layerType?: "bottom";
  /** What the user says is passed to the page. The platform behind the avatar does not answer it. */
  interceptUserMessage: true;
  useTtsOnly?: boolean;
  enableMultimodalGesture?: boolean;
}

/** Describes the avatar's scene. The page passes it on to `initTop` or `initBottom` unchanged. */
export interface Demonstration {
  sceneConfig: unknown;
  shareInfo: unknown;
}

type DrawLayer = (
  element: HTMLElement,
  options: Demonstration & { interactiveSession: InteractiveSession },
) => void;

export interface MarlunSpeech {
  /** Rejects if it takes too long, because the avatar is waiting for the sound. */
  synthesize(text: string, signal: AbortSignal): Promise<Blob>;
  /** Returns a function that ends the listening. */
  listen(handlers: ListeningHandlers): () => void;
}

/** When somebody spoke, in the milliseconds of `performance.now()`. */
export interface SpokenTime {
  from: number;
  to: number;
}

export interface ListeningHandlers {
  /** The microphone has been opened, which takes a moment. What is said from now on is heard. */
  onReady: () => void;
  /** Somebody has begun to speak. */
  onStart: () => void;
  /** All that has been recognised of the utterance so far. */
  onText: (text: string, spoken: SpokenTime) => void;
  /** The utterance is over. `text` is empty if nothing could be recognised. */
  onEnd: (text: string, spoken?: SpokenTime) => void;
  /**
   * An utterance was lost, or nobody can be heard at present. `reason` is in the user's language, and empty when the
   * problem is over.
   */
  onProblem: (reason: string) => void;
  /** Listening has ended because of an error. `reason` is in the user's language. */
  onFailure: (reason: string) => void;
}
