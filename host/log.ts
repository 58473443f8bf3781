/** Host log lines go to standard error: standard output belongs to whoever talks a protocol over it. */
export function log(area: string, message: string, detail?: unknown): void {
  const rest =
    detail === undefined ? "" : ` ${detail instanceof Error ? (detail.stack ?? detail.message) : detail}`;
  process.stderr.write(`[${area}] ${message}${rest}\n`);
}
