/** Tells the pages. */
export type PublishEvent = (event: string, data: unknown) => void;
