/** Sends an event to all pages. */
export type PublishEvent = (event: string, data: unknown) => void;
