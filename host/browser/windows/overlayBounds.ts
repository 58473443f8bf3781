import type { OverlayContentSize } from "../../../shared/browserWindows.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";

const EXPANDED_WIDTH_RATIO = 0.7;
const MAX_EXPANDED_WIDTH = 680;
/** Heights that hold until the overlay's page has reported its real size. */
const DEFAULT_TRANSCRIPT_HEIGHT = 240;
const DEFAULT_COMPOSER_HEIGHT = 92;

/** Places the chat overlay at the middle of the lower edge of `target`, the web page, and never larger than that. */
export function calculateBrowserChatOverlayBounds(
  target: Rectangle,
  content: OverlayContentSize | undefined,
  hasMessage: boolean,
): Rectangle {
  const within = (wanted: number, room: number) => Math.max(1, Math.min(wanted, room));
  const width = within(
    content?.width || Math.min(target.width * EXPANDED_WIDTH_RATIO, MAX_EXPANDED_WIDTH),
    target.width,
  );
  const height = within(
    content?.height ?? (hasMessage ? DEFAULT_TRANSCRIPT_HEIGHT : DEFAULT_COMPOSER_HEIGHT),
    target.height,
  );
  return {
    x: Math.round(target.x + (target.width - width) / 2),
    y: Math.round(target.y + target.height - height),
    width: Math.round(width),
    height: Math.round(height),
  };
}
