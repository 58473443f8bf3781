import type { SignInEvent } from "../../shared/api/models.ts";
import type { FailureReport } from "../../shared/failures/Failure.ts";

/** Wire formats. Capability rules look for "anthropic" and "responses" in these names. */
export type ModelApi =
  "openai-completions" | "openai-responses" | "openai-codex-responses" | "anthropic-messages";

type Modality = "text" | "image";

export interface Model {
  id: string;
  name: string;
  api: ModelApi;
  /** The provider's id. */
  provider: string;
  baseUrl: string;
  reasoning: boolean;
  input: Modality[];
  /** US dollars for a million tokens. */
  cost: TokenPrices;
  contextWindow: number;
  /**
   * Asks the server for its context window. Only for servers that choose the size themselves when they load the model.
   */
  findWindow?(signal: AbortSignal): Promise<number | undefined>;
  /** The most tokens that one answer can have. */
  maxTokens: number;
  compat?: ModelCompat;
}

interface TokenPrices {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

/** How a server differs from its wire format. An absent member means that it does what the format's vendor does. */
export interface ModelCompat {
  /**
   * False: the server doesn't know the parameter `store`, which tells others not to store the answer. So it is left
   * out.
   */
  supportsStore?: boolean;
  /** False: the system prompt goes as role "system". */
  supportsDeveloperRole?: boolean;
  supportsReasoningEffort?: boolean;
  supportsUsageInStreaming?: boolean;
  /** False: a stream may end cleanly without a finish reason. */
  supportsFinishReason?: boolean;
  /** False: tool definitions go without `strict`. */
  supportsStrictMode?: boolean;
  supportsLongCacheRetention?: boolean;
  supportsTemperature?: boolean;
  /** The name of the parameter that limits the length of the answer. */
  maxTokensField?: "max_tokens" | "max_completion_tokens";
  /** How a request switches thinking on, if not by `reasoning_effort`. */
  thinkingFormat?: "deepseek" | "qwen" | "openrouter";
  /** True: the server only accepts tool call ids of nine letters and digits. */
  shortToolCallIds?: boolean;
  /** Set if the vendor refuses tool calls without a signature. The value tells in whose form it is sent. */
  signsToolCalls?: false | "google" | "openrouter";
  /** True: every answer in the history must come with its `reasoning_content`. */
  wantsThoughtsBack?: boolean;
  /** True: a message of the user right behind a tool's result is refused. */
  answersResults?: boolean;
  /** True: the server caches only what is marked, and charges the full price for the rest of each request. */
  marksCache?: boolean;
  /** False: a request with a picture is refused, whatever the model is said to see. */
  takesPictures?: boolean;
}

/** A model that makes or changes images. */
export interface ImageModel {
  id: string;
  provider: string;
  input: Modality[];
  output: Modality[];
}

export interface ModelProvider {
  id: string;
  name: string;
  baseUrl: string;
  models: readonly Model[];
  /** A key from outside the credential store. */
  keySource?: ApiKeySource;
  /** Only for providers with a sign-in in the browser. */
  oauth?: OAuthMethod;
  stream: StreamFunction;
}

interface ApiKeySource {
  name: string;
  /** `source` says where the key came from, in words. */
  resolve(): Promise<{ apiKey: string; source: string } | undefined>;
}

export interface OAuthMethod {
  signIn(callbacks: SignInCallbacks): Promise<OAuthCredential>;
  refresh(credential: OAuthCredential): Promise<OAuthCredential>;
}

export interface SignInCallbacks {
  /**
   * Asks the user. Resolves to the id of the chosen option, or to the code that was typed. If it rejects, only this
   * question is over, and the sign-in in the browser goes on.
   */
  prompt(request: SignInPrompt): Promise<string>;
  notify(event: SignInEvent): void;
}

export type SignInPrompt =
  | { type: "select"; message: string; options: { id: string; label: string }[] }
  /** The signal aborts when the sign-in has worked in the browser, so that no code is needed any more. */
  | { type: "manual_code"; message: string; signal: AbortSignal };

/** One entry of `auth.json`. */
export type ProviderCredential = ApiKeyCredential | OAuthCredential;

interface ApiKeyCredential {
  type: "api_key";
  key: string;
}

export interface OAuthCredential {
  type: "oauth";
  accessToken: string;
  refreshToken: string;
  /** Milliseconds since the epoch. */
  expiresAt: number;
}

export interface CredentialStore {
  read(providerId: string): Promise<ProviderCredential | undefined>;
  list(): Promise<{ providerId: string; type: ProviderCredential["type"] }[]>;
  /**
   * Changes a provider's credential, one change at a time. If `change` gives undefined, the credential stays as it is.
   */
  modify(
    providerId: string,
    change: (current: ProviderCredential | undefined) => Promise<ProviderCredential | undefined>,
  ): Promise<ProviderCredential | undefined>;
  delete(providerId: string): Promise<void>;
}

/** One provider in `models.json`. */
export interface ProviderDefinition {
  name: string;
  baseUrl: string;
  api: ModelApi;
  apiKey?: string;
  models: ModelDefinition[];
}

/** Missing limits get the runtime's defaults. */
type ModelDefinition = Omit<Model, "provider" | "baseUrl" | "contextWindow" | "maxTokens"> &
  Partial<Pick<Model, "contextWindow" | "maxTokens">>;

export type Message = UserMessage | AssistantMessage | ToolResultMessage;

export interface UserMessage {
  role: "user";
  content: string | (TextPart | ImagePart)[];
  /**
   * Set for a message that the program itself has written to the model. It must never be taken for the user's words.
   */
  isNote?: true;
  timestamp: number;
}

export interface AssistantMessage {
  role: "assistant";
  content: (ThinkingPart | TextPart | ToolCallPart)[];
  api: ModelApi;
  provider: string;
  model: string;
  usage: Usage;
  stopReason: StopReason;
  responseId?: string;
  /** Only with the stop reasons "error" and "aborted". */
  errorMessage?: string;
  /**
   * The error as a code with values, which pages turn into the user's language. Absent if the program has no text of
   * its own for it.
   */
  failure?: FailureReport;
  timestamp: number;
}

export interface ToolResultMessage {
  role: "toolResult";
  toolCallId: string;
  toolName: string;
  content: (TextPart | ImagePart)[];
  /** Structured data for the program; no model sees it. */
  details?: unknown;
  isError: boolean;
  /** Set if the result was too long, so that the model got only its beginning and its end. */
  isShortened?: boolean;
  /** The call has changed something or reached somebody, or has at least tried to. */
  hasActed?: boolean;
  /** The paths of copies that were made of files before the call replaced or deleted them. */
  copies?: string[];
  timestamp: number;
  /** The tokens that subagents of the call have used, and the model that they ran on. */
  usage?: Usage;
  model?: string;
}

export type StopReason = "stop" | "length" | "toolUse" | "error" | "aborted";

export interface TextPart {
  type: "text";
  text: string;
}

export interface ImagePart {
  type: "image";
  /** Base64. */
  data: string;
  mimeType: string;
  /** The file that holds the picture, if there is one. */
  filePath?: string;
}

export interface ThinkingPart {
  type: "thinking";
  thinking: string;
  /**
   * What the provider wants back unchanged. For the Responses API it is a whole reasoning item as JSON. For chat
   * completions it is one of three things: the name of the member that carried the thinking; the mark before the
   * thinking, if that stood in the text; or a list of reasoning details as JSON.
   */
  thinkingSignature?: string;
}

export interface ToolCallPart {
  type: "toolCall";
  id: string;
  name: string;
  arguments: Record<string, unknown>;
  /** The arguments as the model has written them, if they are no JSON object. Then `arguments` is empty. */
  invalidArguments?: string;
  /** A signature of the call, which the provider wants back unchanged. */
  signature?: string;
}

export interface Usage {
  /** Without the cached tokens, so that the four counts add up to the total. */
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  totalTokens: number;
  /** US dollars. */
  cost: TokenPrices & { total: number };
}

/** For messages that no model call of ours produced. */
export const EMPTY_USAGE: Usage = Object.freeze({
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  totalTokens: 0,
  cost: Object.freeze({ input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 }),
});

/** Streams one model call. Never throws: failures arrive as the last event. */
export type StreamFunction = (
  model: Model,
  context: ModelContext,
  options: StreamOptions,
) => AsyncIterable<StreamEvent>;

export interface ModelContext {
  systemPrompt?: string;
  messages: readonly Message[];
  tools?: readonly ToolDefinition[];
}

export interface ToolDefinition {
  name: string;
  description: string;
  /** JSON schema of the arguments. */
  parameters: Record<string, unknown>;
}

export type ReasoningEffort = "low" | "medium" | "high";

export interface StreamOptions {
  apiKey?: string;
  fetch?: typeof globalThis.fetch;
  signal?: AbortSignal;
  maxTokens?: number;
  temperature?: number;
  reasoningEffort?: ReasoningEffort;
  metadata?: Record<string, string>;
  sessionId?: string;
  cacheRetention?: "none" | "short" | "long";
  /** Can change the finished request body. Gives back the body to send. */
  adjustBody?: (body: Record<string, unknown>) => Record<string, unknown>;
}

/** "done" or "error" comes last, and exactly once; `message` holds all that had arrived. */
export type StreamEvent =
  | { type: "text_delta"; delta: string }
  | { type: "thinking_delta"; delta: string }
  | { type: "tool_call"; toolCall: ToolCallPart }
  | { type: "done"; message: AssistantMessage }
  | { type: "error"; reason: "aborted" | "error"; error: LLMError; message: AssistantMessage };

interface LLMErrorDetails {
  code: "unknown" | "cancelled" | "network_error";
  /** Whether another try may succeed; false when absent. */
  retryable?: boolean;
  retryAfterMs?: number;
  /** `statusCode`, `rawBody` and `responseHeaders` describe the failed HTTP response. */
  statusCode?: number;
  rawBody?: string;
  responseHeaders?: Record<string, string>;
  /** The error as a code with values, if the program has a text of its own for it. */
  failure?: FailureReport;
  cause?: unknown;
}

/** A failed model call. The message is shown to the user. */
export class LLMError extends Error {
  override readonly name = "LLMError";
  readonly code: LLMErrorDetails["code"];
  readonly retryable: boolean;
  readonly retryAfterMs: number | undefined;
  readonly statusCode: number | undefined;
  readonly rawBody: string | undefined;
  readonly responseHeaders: Record<string, string> | undefined;
  readonly failure: FailureReport | undefined;

  constructor(message: string, details: LLMErrorDetails) {
    super(message, { cause: details.cause });
    this.failure = details.failure;
    this.code = details.code;
    this.retryable = details.retryable ?? false;
    this.retryAfterMs = details.retryAfterMs;
    this.statusCode = details.statusCode;
    this.rawBody = details.rawBody;
    this.responseHeaders = details.responseHeaders;
  }
}
