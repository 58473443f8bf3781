import { Bot } from "lucide-react";
import { classNames } from "../../shell/classNames.ts";
import { VendorMark } from "../../shell/ui/VendorMark.tsx";
import { BRAND_ICONS } from "./brandIcons.ts";
import { modelBrandResolver } from "./ModelBrandResolver.ts";

interface ModelBrandIconProps {
  modelId: string;
  label?: string;
  providerName?: string;
  /** For a size other than 16 px. */
  className?: string;
}

/** The logo of the model's vendor, or a robot when the vendor is unknown. */
export function ModelBrandIcon({ modelId, label, providerName, className }: ModelBrandIconProps) {
  const brand = modelBrandResolver.resolve(modelId, label, providerName);
  const size = classNames("size-4 shrink-0", className);
  if (!brand) return <Bot aria-hidden className={classNames(size, "text-muted")} />;
  return <VendorMark icon={BRAND_ICONS[brand]} className={size} />;
}
