// The state of an account's service, as shown for the cloud knowledge bases and for the digital human. The service
// names its states in Chinese.
import { CircleAlert, Clock } from "lucide-react";
import { classNames } from "../shell/classNames.ts";
import { Button } from "../shell/ui/Button.tsx";

const looks = {
  已开通: {
    name: "statusActive",
    pill: "bg-success-soft text-success",
    strip: "bg-success",
    header: "bg-success-soft",
  },
  已过期: {
    name: "statusExpired",
    pill: "bg-warning-soft text-warning",
    strip: "bg-warning",
    header: "bg-warning-soft",
  },
  已禁用: {
    name: "statusDisabled",
    pill: "bg-danger-soft text-danger",
    strip: "bg-danger",
    header: "bg-danger-soft",
  },
  未开通: {
    name: "statusInactive",
    pill: "bg-hover text-secondary",
    strip: "bg-danger",
    header: "bg-danger-soft",
  },
} as const;

type StatusNames = Record<(typeof looks)[keyof typeof looks]["name"], string>;

export function serviceLook(status: string) {
  return Object.hasOwn(looks, status) ? looks[status as keyof typeof looks] : looks.未开通;
}

/**
 * Whether to show when the service expires and how much it stores. One that was never activated has neither, whatever
 * its answer says.
 */
export const isActivated = (status: string) => serviceLook(status) !== looks.未开通;

export function ServiceStatusLabel({ status, names }: { status: string; names: StatusNames }) {
  const { name, pill } = serviceLook(status);
  return (
    <span className={`flex items-center gap-1.5 rounded-full px-2 py-0.5 font-normal text-note ${pill}`}>
      <span className="size-1.5 rounded-full bg-current" />
      <span className="inline-block first-letter:uppercase">{names[name]}</span>
    </span>
  );
}

/** The states in which a service can be seen, but not used. */
export type BlockedStatus = "已过期" | "已禁用";

export function blockedStatus(status: string | undefined): BlockedStatus | undefined {
  return status === "已过期" || status === "已禁用" ? status : undefined;
}

interface BlockedNoticeProps {
  status: BlockedStatus;
  title: string;
  message: string;
  contact: string;
}

/** Covers a page whose service cannot be used. */
export function BlockedNotice({ status, title, message, contact }: BlockedNoticeProps) {
  const isExpired = status === "已过期";
  const Icon = isExpired ? Clock : CircleAlert;
  return (
    <section className="absolute inset-0 grid place-items-center p-6">
      <div className="w-95 max-w-full rounded-dialog border border-border bg-card p-6 text-center shadow-dialog">
        <Icon size={28} className={classNames("mx-auto", isExpired ? "text-warning" : "text-danger")} />
        <h2 className="mt-3 font-semibold text-h3">{title}</h2>
        <p className="mt-1.5 text-balance text-list text-secondary">{message}</p>
        <Button className="mt-5" onClick={() => window.__tavoOpenCustomerService?.()}>
          {contact}
        </Button>
      </div>
    </section>
  );
}
