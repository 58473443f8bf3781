import type { FeishuCredentials } from "../../../shared/api/im.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import type { FeishuWsStatus, InboundPayload } from "../../../shared/im.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";

const DISCONNECTED: FeishuWsStatus = {
  connected: false,
  connecting: false,
  error: null,
  reconnect_attempts: 0,
};

export interface FeishuConnection {
  /** Connects, and begins to deliver events. */
  start(): Promise<void>;
  close(): void;
}

export interface FeishuConnectionObserver {
  onMessage(event: object): void;
  onReady(): void;
  onError(failure: Error): void;
  onReconnecting(attempts: number): void;
  onReconnected(): void;
}

export interface FeishuConnectionFactory {
  create(credentials: FeishuCredentials, observer: FeishuConnectionObserver): Promise<FeishuConnection>;
}

interface FeishuWsOptions {
  connections: FeishuConnectionFactory;
  publishStatus: (status: FeishuWsStatus) => void;
  deliver: (payload: InboundPayload) => void;
}

/** The long connection over which the messages of a Feishu app arrive. */
export class FeishuWsService {
  readonly #options: FeishuWsOptions;
  #connection: FeishuConnection | undefined;
  /** Grows with every start and stop. What an earlier connection still reports has an older number, and is ignored. */
  #generation = 0;
  #status = DISCONNECTED;

  constructor(options: FeishuWsOptions) {
    this.#options = options;
  }

  getStatus(): FeishuWsStatus {
    return { ...this.#status };
  }

  /**
   * Connects, and ends an earlier connection. Fails for credentials of the wrong form; if they are wrong in another
   * way, a later status says so.
   */
  async start(given: FeishuCredentials): Promise<FeishuWsStatus> {
    const credentials = checked(given);
    this.#close();
    const generation = ++this.#generation;
    this.#publish({ connecting: true });
    try {
      const observer = this.#observer(generation);
      const connection = await this.#options.connections.create(credentials, observer);
      // Another start or a stop has come while this connection was being made.
      if (generation !== this.#generation) return this.getStatus();
      this.#connection = connection;
      await connection.start();
      return this.getStatus();
    } catch (error) {
      if (generation === this.#generation) {
        this.#publish({ error: messageOf(error) });
        this.#close();
      }
      throw error;
    }
  }

  /** Sends the status again, for a page that has loaded since it was last sent. */
  repeatStatus(): void {
    if (this.#connection) this.#options.publishStatus(this.getStatus());
  }

  stop(): FeishuWsStatus {
    this.#generation++;
    this.#close();
    this.#publish({});
    return this.getStatus();
  }

  #observer(generation: number): FeishuConnectionObserver {
    const whileCurrent =
      <Values extends unknown[]>(react: (...values: Values) => void) =>
      (...values: Values) => {
        if (generation === this.#generation && this.#connection) react(...values);
      };
    return {
      onMessage: whileCurrent((event: object) => {
        const header = { event_type: "im.message.receive_v1", create_time: Date.now() };
        this.#options.deliver({ platform: "feishu", payload: { header, event } });
      }),
      onReady: whileCurrent(() => this.#publish({ connected: true })),
      onError: whileCurrent(({ message }: Error) =>
        this.#publish({
          error: message || "飞书长连接建立失败",
          reconnect_attempts: this.#status.reconnect_attempts,
        }),
      ),
      onReconnecting: whileCurrent((attempts: number) =>
        this.#publish({ connecting: true, reconnect_attempts: attempts }),
      ),
      onReconnected: whileCurrent(() => this.#publish({ connected: true })),
    };
  }

  #publish(status: Partial<FeishuWsStatus>): void {
    this.#status = { ...DISCONNECTED, ...status };
    this.#options.publishStatus(this.getStatus());
  }

  #close(): void {
    const connection = this.#connection;
    this.#connection = undefined;
    try {
      connection?.close();
    } catch (error) {
      log("FeishuWsService", "Failed to close connection:", error);
    }
  }
}

function checked({ appId, appSecret }: FeishuCredentials): FeishuCredentials {
  const credentials = { appId: appId.trim(), appSecret: appSecret.trim() };
  if (!/^cli_[0-9a-f]{16}$/i.test(credentials.appId)) throw new Failure("channels.feishuAppId");
  if (!credentials.appSecret) throw new Failure("channels.feishuAppSecret");
  return credentials;
}
