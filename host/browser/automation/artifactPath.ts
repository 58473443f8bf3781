import { tmpdir } from "node:os";
import { join } from "node:path";

/** For a picture or a document that the model has named no place for. */
export function artifactPath(kind: "screenshot" | "pdf"): string {
  const name = kind === "pdf" ? `page-${Date.now()}.pdf` : `screenshot-${Date.now()}.png`;
  return join(tmpdir(), `tavoagent-browser-${kind === "pdf" ? "pdf" : "screenshots"}`, name);
}
