import { route } from "./route.ts";

export interface WidgetCaptureRequest {
  /** The widget as a complete HTML document. */
  html: string;
  /** The width in pixels for which the widget is laid out. */
  width?: number;
}

export interface WidgetCapture {
  pngBase64: string;
  width: number;
  height: number;
}

/** A picture of all of a widget. It takes a second at least, and may take more than half a minute. */
export const captureWidget = route<WidgetCaptureRequest, WidgetCapture>("POST", "/widget/capture");
