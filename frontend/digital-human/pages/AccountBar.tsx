/*
 * Draws a card with the status of the account that the cloud product store holds, and below it
 * whatever children the caller passes. The status decides the colours of the header and its dot.
 * Expiry and number of products are shown only if `isActivated` accepts the status.
 */
import type { ReactNode } from "react";
import { formatExpireTime } from "../../cloud-knowledge/formats.ts";
import { isActivated, ServiceStatusLabel, serviceLook } from "../../cloud-knowledge/ServiceStatus.tsx";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { useCloudProducts } from "../cloud/cloudProducts.ts";

/** Shows the state of the account's service for digital humans; without such a service, nothing at all. */
export function DigitalHumanAccountBar({ children }: { children?: ReactNode }) {
  const texts = useTexts(marlunTexts).account;
  const account = useCloudProducts((state) => state.account);
  // The hooks have to stay above this return, because React needs them in the same order on every
  // render.
  if (!account) return null;
  // Both are class names. `strip` is used twice, for the dot and for the blurred glow around it.
  const { header, strip } = serviceLook(account.Status);
  // Without an `ExpireTime` the text says that the service never expires, and it is not
  // highlighted as due soon. The word that introduces a date is then left out below as well.
  const expiry = account.ExpireTime
    ? formatExpireTime(account.ExpireTime)
    : { text: texts.neverExpires, isSoon: false };
  return (
    <section
      aria-label={texts.label}
      className="w-full max-w-240 overflow-hidden rounded-card border border-border bg-card"
    >
      <div
        className={classNames("flex flex-wrap items-center gap-x-3 gap-y-1 px-4 py-2.5 text-list", header)}
      >
        <span className={classNames("relative size-2 rounded-full", strip)}>
          <span className={classNames("absolute -inset-0.5 rounded-full opacity-60 blur-[3px]", strip)} />
        </span>
        <h2 className="font-medium text-body">{texts.label}</h2>
        <ServiceStatusLabel status={account.Status} names={texts} />
        {isActivated(account.Status) && (
          <>
            <span className="flex-1" />
            <span className="text-secondary tabular-nums">
              {account.ExpireTime && `${texts.expires} `}
              <span className={expiry.isSoon ? "font-medium text-warning" : undefined}>{expiry.text}</span>
            </span>
            <span className="h-3.5 w-px bg-border-strong" />
            <span className="text-secondary">
              {texts.statusActive}{" "}
              <strong className="font-semibold text-primary">{account.ProductCount}</strong>{" "}
              {texts.productsUnit}
            </span>
          </>
        )}
      </div>
      {children && <div className="border-border border-t px-4 py-3">{children}</div>}
    </section>
  );
}
