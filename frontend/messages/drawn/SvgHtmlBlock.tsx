import type { FenceProps } from "../../shell/features/Feature.ts";
import HtmlWidgetBlock from "./HtmlWidgetBlock.tsx";

const CENTRED =
  "<style>body{display:flex;justify-content:center;align-items:center;margin:0;padding:16px;background:#fff}svg{max-width:100%;height:auto}</style>";

/** An SVG can hold scripts, so it is drawn in the sandboxed frame of a widget. */
export default function SvgHtmlBlock({ code }: FenceProps) {
  return <HtmlWidgetBlock code={`${CENTRED}\n${code}`} streaming={false} />;
}
