/** A tool call that waits for approval, in plain words. */
export interface OperationDescription {
  title: string;
  summary: string;
  details: string[];
  /** Present when something could be lost for good. */
  riskNote?: string;
  /** Shown on request. */
  raw: string;
  rawLabel: string;
}
