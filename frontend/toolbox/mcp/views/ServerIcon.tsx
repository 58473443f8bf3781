import firecrawl from "@lobehub/icons-static-svg/icons/firecrawl-color.svg";
import n8n from "@lobehub/icons-static-svg/icons/n8n-color.svg";
import notion from "@lobehub/icons-static-svg/icons/notion.svg";
import perplexity from "@lobehub/icons-static-svg/icons/perplexity-color.svg";
import {
  AppWindow,
  Bug,
  ChartPie,
  CreditCard,
  FileSpreadsheet,
  FileText,
  Hash,
  type LucideIcon,
  MessagesSquare,
  Server,
} from "lucide-react";
import { classNames } from "../../../shell/classNames.ts";
import { type VendorIcon, VendorMark } from "../../../shell/ui/VendorMark.tsx";
import { type McpServerTemplate, templateNamed } from "../mcpTemplates.ts";

/** The vendor's logo where we have one, else an icon for what the server does. */
const templateIcons: Record<McpServerTemplate["id"], { mark: VendorIcon } | { Sign: LucideIcon }> = {
  excel: { Sign: FileSpreadsheet },
  markitdown: { Sign: FileText },
  "antv-chart": { Sign: ChartPie },
  firecrawl: { mark: firecrawl },
  perplexity: { mark: perplexity },
  playwright: { Sign: AppWindow },
  "chrome-devtools": { Sign: Bug },
  lark: { Sign: MessagesSquare },
  notion: { mark: { shape: notion } },
  slack: { Sign: Hash },
  stripe: { Sign: CreditCard },
  n8n: { mark: n8n },
};

interface ServerIconProps {
  name: string;
  /** The colour class of a dot at the icon's corner, which tells the server's state. */
  dot?: string;
}

export function ServerIcon({ name, dot }: ServerIconProps) {
  const template = templateNamed(name);
  const icon = template ? templateIcons[template.id] : { Sign: Server };
  return (
    <span className="relative grid size-10 shrink-0 place-items-center rounded-card border border-border bg-sunken text-secondary">
      {"mark" in icon ? <VendorMark icon={icon.mark} className="size-5" /> : <icon.Sign size={19} />}
      {dot && (
        <span
          className={classNames("absolute -top-1 -right-1 size-2.5 rounded-full ring-2 ring-card", dot)}
        />
      )}
    </span>
  );
}
