import type { ReactNode } from "react";
import { formatExpireTime } from "../../cloud-knowledge/formats.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { useCloudProducts } from "../cloud/cloudProducts.ts";

const looks = {
  已开通: { label: "statusActive", pill: "bg-success-soft text-success", header: "bg-success-soft" },
  已过期: { label: "statusExpired", pill: "bg-warning-soft text-warning", header: "bg-warning-soft" },
  已禁用: { label: "statusDisabled", pill: "bg-danger-soft text-danger", header: "bg-danger-soft" },
  未开通: { label: "statusInactive", pill: "bg-hover text-secondary", header: "bg-danger-soft" },
} as const;

function lookOf(status: string) {
  return Object.hasOwn(looks, status) ? looks[status as keyof typeof looks] : looks.未开通;
}

/** The state of the account's digital-human service; nothing at all, its children included, without one. */
export function DigitalHumanAccountBar({ children }: { children?: ReactNode }) {
  const texts = useTexts(marlunTexts).account;
  const account = useCloudProducts((state) => state.account);
  if (!account) return null;
  const { header } = lookOf(account.Status);
  const expiry = account.ExpireTime
    ? formatExpireTime(account.ExpireTime)
    : { text: texts.neverExpires, isSoon: false };
  return (
    <section
      aria-label={texts.label}
      className="w-full max-w-180 overflow-hidden rounded-card border border-border bg-card"
    >
      <div
        className={classNames("flex flex-wrap items-center gap-x-3 gap-y-1 px-4 py-2.5 text-list", header)}
      >
        <h2 className="font-medium text-body">{texts.label}</h2>
        <StatusLabel status={account.Status} />
        <span className="flex-1" />
        <span className="text-secondary tabular-nums">
          {texts.expires}{" "}
          <span className={expiry.isSoon ? "font-medium text-warning" : undefined}>{expiry.text}</span>
        </span>
        <span className="h-3.5 w-px bg-border-strong" />
        <span className="text-secondary">
          {texts.statusActive} <strong className="font-semibold text-primary">{account.ProductCount}</strong>{" "}
          {texts.productsUnit}
        </span>
      </div>
      {children && <div className="border-border border-t px-4 py-3">{children}</div>}
    </section>
  );
}

function StatusLabel({ status }: { status: string }) {
  const texts = useTexts(marlunTexts).account;
  const { label, pill } = lookOf(status);
  return (
    <span className={classNames("flex items-center gap-1.5 rounded-full px-2 py-0.5 text-note", pill)}>
      <span className="size-1.5 rounded-full bg-current" />
      {texts[label]}
    </span>
  );
}
