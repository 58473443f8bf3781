/** The page that shows a widget. It needs no token, and has a policy of its own that lets the widget's scripts run. */
export const WIDGET_FRAME_PATH = "/widget/frame";

export type MessageToWidget =
  /**
   * The widget while the model is still writing it, without its scripts. `scripts` are the addresses of the libraries
   * that it will need.
   */
  | { type: "widget:update"; html: string; scripts?: string[] }
  /** The finished widget. When it is shown over the whole window, its frame does not grow with its content. */
  | { type: "widget:finalize"; html: string; isFullScreen: boolean };

/** The widget's own scripts can send these too: none of them is to be trusted. */
export type MessageFromWidget =
  | { type: "tavo-widget-resize"; height: number; width: number; first: boolean }
  | { type: "tavo-widget-link"; url: string }
  | { type: "tavo-widget-escape" };

/** The styles with which every widget begins, in the chat and when a picture is taken of it. */
export const BASE_STYLES = `
:root {
  --tavo-widget-primary: #2f55c8;
  --tavo-widget-text: #1c1f26;
  --tavo-text-muted: #656a73;
  --tavo-widget-bg: #ffffff;
  --tavo-widget-bg-secondary: #f5f6f8;
  --tavo-widget-border: #e1e4e9;
  --tavo-widget-font: system-ui, "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif;
}
*, ::before, ::after { box-sizing: border-box; margin: 0; padding: 0; }
html, body { height: auto !important; min-height: 0 !important; }
body {
  padding: 16px;
  overflow: auto hidden;
  background: var(--tavo-widget-bg);
  color: var(--tavo-widget-text);
  font: 14px/1.6 var(--tavo-widget-font);
}
button {
  padding: 6px 12px;
  border: 1px solid var(--tavo-widget-border);
  border-radius: 6px;
  background: var(--tavo-widget-bg);
  color: inherit;
  font: inherit;
  cursor: pointer;
}
button:active { scale: 0.98; }
input[type="range"] { accent-color: var(--tavo-widget-primary); }
[data-chart-placeholder] {
  display: grid;
  place-items: center;
  min-height: 200px;
  border-radius: 8px;
  background: var(--tavo-widget-bg-secondary);
  color: var(--tavo-text-muted);
  font-size: 13px;
}
`;
