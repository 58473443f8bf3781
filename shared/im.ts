/** The event by which the host hands the page what a chat platform has sent. */
export const IM_INBOUND_EVENT = "im-inbound-event";

/** The folder, within the user's data, of the files that people send over a chat platform. */
export const RECEIVED_FILES = "received-files";

export interface InboundPayload {
  platform: string;
  /** In the form in which the platform has sent it. */
  payload: unknown;
}

/** The event by which the host reports the state of its connection to Feishu. */
export const FEISHU_STATUS_EVENT = "feishu-ws-status";

export interface FeishuWsStatus {
  connected: boolean;
  /** Also true while a broken connection is being restored. */
  connecting: boolean;
  error: string | null;
  reconnect_attempts: number;
}
