import { CircleAlert, CircleCheck, CircleX, LoaderCircle } from "lucide-react";
import type { ProviderConfig } from "../../../../shared/providers.ts";
import { classNames } from "../../../shell/classNames.ts";
import { useI18n } from "../../../shell/i18n/language.ts";

/** What the last connection test of a provider found. */
export function StatusBadge({ provider }: { provider: ProviderConfig }) {
  const { t } = useI18n();
  const { statusLatency, statusMessage } = provider;
  const looks = {
    verified: {
      Icon: CircleCheck,
      colour: "text-success",
      text: statusLatency === undefined ? t.settings.statusConnected : `${statusLatency}ms`,
    },
    failed: { Icon: CircleX, colour: "text-danger", text: t.settings.statusFailed },
    checking: { Icon: LoaderCircle, colour: "text-muted", text: t.settings.validating },
    unchecked: { Icon: CircleAlert, colour: "text-muted", text: t.settings.statusUnchecked },
  };
  const { Icon, colour, text } = looks[provider.status] ?? looks.unchecked;
  return (
    <span
      className={classNames("inline-flex items-center gap-1 whitespace-nowrap tabular-nums", colour)}
      title={provider.status === "failed" ? statusMessage : undefined}
    >
      <Icon size={13} className={classNames(provider.status === "checking" && "animate-spin")} />
      {text}
    </span>
  );
}
