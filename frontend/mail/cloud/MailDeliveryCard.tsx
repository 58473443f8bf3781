import { ArrowRight, CloudUpload } from "lucide-react";
import { useAuthStore } from "../../account/authStore.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { formatCount } from "./formatting.ts";
import { useCloudCredit } from "./useCloudCredit.ts";

export function MailDeliveryCard({ onOpen }: { onOpen: () => void }) {
  const texts = useTexts(cloudMailTexts).deliveryCard;
  const isLoggedIn = useAuthStore((state) => state.isLoggedIn);
  const { credit } = useCloudCredit();
  return (
    <button
      type="button"
      className="flex h-8 min-w-0 max-w-fit grow-99 basis-72 items-center gap-2 rounded-row bg-sunken px-3 text-list transition-colors duration-120 hover:bg-hover"
      onClick={onOpen}
    >
      <CloudUpload size={15} className="shrink-0 text-accent" />
      <span className="shrink-0 font-medium">{texts.title}</span>{" "}
      <span className="truncate text-muted text-note">{texts.description}</span>{" "}
      {isLoggedIn && (
        <span className="shrink-0 border-border-strong border-l pl-2 text-note text-secondary tabular-nums">
          {format(texts.remaining, { count: formatCount(credit?.AvailableCount) })}
        </span>
      )}
      <ArrowRight size={14} className="shrink-0 text-muted" />
    </button>
  );
}
