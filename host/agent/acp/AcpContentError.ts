/** A client's request can't be served as it is. The error's message is sent to the client. */
export class AcpContentError extends Error {}
