/** A tool call that waits for approval, in plain words. */
export interface OperationDescription {
  title: string;
  summary: string;
  details: string[];
  /** Present when something could be lost for good. */
  riskNote?: string;
  /** The original command or input, which the user can unfold. */
  raw: string;
  rawLabel: string;
}
