/*
 * Draws a model's capability as a small icon. The translated name is both its tooltip and its
 * accessible name, since the icon has no visible text.
 */
import { BookOpen, Brain, Eye, Globe, Image, type LucideIcon, Wrench } from "lucide-react";
import type { ModelCapabilityTag } from "../../../shared/providers.ts";
import { useI18n } from "../../shell/i18n/language.ts";

/**
 * `satisfies` demands an entry for each tag, while `as const` keeps each `text` a literal that can
 * index the translations.
 */
const badges = {
  thinking: { icon: Brain, text: "thinking" },
  vision: { icon: Eye, text: "vision" },
  long_context: { icon: BookOpen, text: "longContext" },
  web_search: { icon: Globe, text: "webSearch" },
  tool_use: { icon: Wrench, text: "toolUse" },
  image_gen: { icon: Image, text: "imageGen" },
} as const satisfies Record<ModelCapabilityTag, { icon: LucideIcon; text: string }>;

export function CapabilityBadge({ cap }: { cap: ModelCapabilityTag }) {
  const { t } = useI18n();
  const { icon: Icon, text } = badges[cap];
  const label = t.chatExtras.models.capabilities[text];
  return (
    <span role="img" aria-label={label} title={label} className="shrink-0 text-muted opacity-70">
      <Icon size={12} />
    </span>
  );
}
