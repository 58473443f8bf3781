import { Bot } from "lucide-react";
import { classNames } from "../../shell/classNames.ts";
import { BRAND_ICONS } from "./brandIcons.ts";
import { modelBrandResolver } from "./ModelBrandResolver.ts";

interface ModelBrandIconProps {
  modelId: string;
  label?: string;
  providerName?: string;
  /** For another size than 16 px. */
  className?: string;
}

/** The mark of the model's vendor; a robot for models of no known one. */
export function ModelBrandIcon({ modelId, label, providerName, className }: ModelBrandIconProps) {
  const brand = modelBrandResolver.resolve(modelId, label, providerName);
  const size = classNames("size-4 shrink-0", className);
  if (!brand) return <Bot aria-hidden className={classNames(size, "text-muted")} />;
  const icon = BRAND_ICONS[brand];
  if (typeof icon === "string") {
    return (
      <img src={icon} alt="" aria-hidden draggable={false} className={classNames(size, "object-contain")} />
    );
  }
  return (
    <span
      aria-hidden
      className={classNames(size, "bg-primary")}
      style={{ mask: `url("${icon.shape}") center / contain no-repeat` }}
    />
  );
}
