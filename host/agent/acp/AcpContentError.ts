/** A request that cannot be served as it stands. The client reads the message. */
export class AcpContentError extends Error {}
