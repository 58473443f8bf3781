import { route } from "./route.ts";

export interface WidgetCaptureRequest {
  /** A whole document. */
  html: string;
  /** In pixels, for its layout. */
  width?: number;
}

export interface WidgetCapture {
  pngBase64: string;
  width: number;
  height: number;
}

/** A picture of all of a widget. It takes a second at least, and may take more than half a minute. */
export const captureWidget = route<WidgetCaptureRequest, WidgetCapture>("POST", "/widget/capture");
