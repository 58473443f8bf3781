/** The event by which the host hands the page what a chat platform has sent. */
export const IM_INBOUND_EVENT = "im-inbound-event";

/** The folder, within the user's data, of the files that people send over a chat platform. */
export const RECEIVED_FILES = "received-files";

export interface InboundPayload {
  platform: string;
  /** In the platform's own form. */
  payload: unknown;
}

/** The event by which the host tells how its connection to Feishu is. */
export const FEISHU_STATUS_EVENT = "feishu-ws-status";

export interface FeishuWsStatus {
  connected: boolean;
  /** Also while a connection that has broken is made anew. */
  connecting: boolean;
  error: string | null;
  reconnect_attempts: number;
}
