/*
 * Checks the input for captures, and turns captures into text with front matter and back.
 * `validateCapture` throws at the first rule that is broken and returns nothing. `captureText` and
 * `parseCapture` share the snake_case field names, so a name must change in both, or captures
 * already written lose that field or fail to parse.
 */
import { isAbsolute } from "node:path";
import {
  CAPTURE_ACTIONS,
  CAPTURE_KINDS,
  type WikiCapture,
  type WikiCaptureInput,
} from "../../../shared/knowledge/wiki.ts";
import { textsIn } from "../../../shared/looseValues.ts";
import { parseFrontmatter, requiredText, stringifyFrontmatter } from "./pageFormat.ts";

export function validateCapture({
  title,
  body,
  captureKind,
  evidence,
  suggestedAction,
}: WikiCaptureInput): void {
  if (!title.trim()) throw new Error("Capture 标题不能为空");
  if (!body.trim()) throw new Error("Capture 正文不能为空");
  if (!CAPTURE_KINDS.some((kind) => kind === captureKind)) throw new Error("Capture 类型无效");
  if (suggestedAction !== undefined && !CAPTURE_ACTIONS.some((action) => action === suggestedAction)) {
    throw new Error("Capture suggestedAction 无效");
  }
  // Evidence is the fixed word `conversation` for a chat and an absolute path for the other kinds:
  // `/notes/a.md` passes, `notes/a.md` and a URL do not. Whether the file exists is not checked
  // here.
  if (captureKind === "chat-only") {
    if (evidence !== "conversation") throw new Error("chat-only Capture 的 evidence 必须是 conversation");
  } else if (!isAbsolute(evidence)) throw new Error(`${captureKind} Capture 的 evidence 必须是绝对路径`);
}

export function captureText(capture: WikiCapture): string {
  // `stringifyFrontmatter` leaves out fields that are undefined.
  const fields = {
    id: capture.id,
    title: capture.title,
    capture_kind: capture.captureKind,
    evidence: capture.evidence,
    suggested_action: capture.suggestedAction,
    suggested_pages: capture.suggestedPages,
    attachments: capture.attachments,
    captured_at: capture.capturedAt,
    attempts: capture.attempts,
    last_error: capture.lastError,
    claimed_at: capture.claimedAt,
    origin: capture.origin,
  };
  return stringifyFrontmatter(fields, capture.body);
}

/**
 * Text without front matter yields no fields, so it fails at `id`. A missing or non-numeric
 * `attempts` counts as 0.
 */
export function parseCapture(text: string, fileName: string): WikiCapture {
  const { fields, body } = parseFrontmatter(text, fileName);
  const required = (name: string) => requiredText(fields, name, fileName);
  // A value that is no text, such as a number, counts as absent instead of failing.
  const optional = (name: string) => (typeof fields[name] === "string" ? fields[name] : undefined);
  return {
    id: required("id"),
    title: required("title"),
    captureKind: required("capture_kind"),
    evidence: required("evidence"),
    suggestedAction: optional("suggested_action"),
    suggestedPages: textsIn(fields.suggested_pages),
    attachments: textsIn(fields.attachments),
    capturedAt: required("captured_at"),
    attempts: Number(fields.attempts) || 0,
    lastError: optional("last_error"),
    claimedAt: optional("claimed_at"),
    origin: optional("origin"),
    body: body.trim(),
  };
}
