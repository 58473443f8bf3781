/** The event by which the host hands the page what a chat platform has sent. */
export const IM_INBOUND_EVENT = "im-inbound-event";

export interface InboundPayload {
  platform: string;
  /** In the platform's own form. */
  payload: unknown;
}
