/*
 * Lists the products as cards and reports the chosen one to its parent. The account's status from
 * the cloud store decides whether the cards can be used: if it blocks the service, they stay
 * visible but faded, and a notice is added after them. Each card fetches its own name and
 * description through `useProductDetails`.
 */
import { BlockedNotice, blockedStatus } from "../../cloud-knowledge/ServiceStatus.tsx";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { PageHeader } from "../../shell/ui/PageHeader.tsx";
import { useCloudProducts } from "../cloud/cloudProducts.ts";
import type { DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import { getAllProducts } from "../products/products.ts";
import { DigitalHumanAccountBar } from "./AccountBar.tsx";
import { ProductPicture } from "./ProductPicture.tsx";
import { useProductDetails } from "./useProductDetails.ts";

interface ProductListProps {
  /**
   * Called with the whole product, not its id, when its card is clicked.
   */
  onChoose: (product: DigitalHumanProduct) => void;
}

export function ProductList({ onChoose }: ProductListProps) {
  const { product: texts, home } = useTexts(marlunTexts);
  // Undefined means that nothing is blocked. The status "已过期" selects the texts for an expired
  // service, and every other blocking status those for a disabled one.
  const blockedBy = useCloudProducts(({ account }) => blockedStatus(account?.Status));
  return (
    <div className="overlay-scroll flex min-h-0 flex-1 flex-col">
      <PageHeader title={home.title} description={texts.subtitle} />
      <div className="flex flex-1 flex-col gap-4 px-5 pb-6">
        <DigitalHumanAccountBar />
        <div className="relative">
          <ul
            inert={blockedBy !== undefined}
            className={classNames(
              "grid max-w-240 grid-cols-[repeat(auto-fill,minmax(340px,1fr))] gap-4",
              blockedBy && "select-none opacity-25 blur-[3px]",
            )}
          >
            {getAllProducts().map((product) => (
              <ProductCard key={product.id} product={product} onChoose={() => onChoose(product)} />
            ))}
          </ul>
          {blockedBy && (
            <BlockedNotice
              status={blockedBy}
              title={blockedBy === "已过期" ? texts.serviceExpired : texts.serviceDisabled}
              message={blockedBy === "已过期" ? texts.expiredBody : texts.disabledBody}
              contact={texts.contactService}
            />
          )}
        </div>
        <p className="text-muted text-note">{texts.footerNote}</p>
      </div>
    </div>
  );
}

/**
 * A component of its own because `useProductDetails` is a hook, which must not be called inside
 * the callback of `map`. The card is one real button, so it works with the keyboard too, and
 * `inert` on the list takes it out of the tab order while the service is blocked.
 */
function ProductCard({ product, onChoose }: { product: DigitalHumanProduct; onChoose: () => void }) {
  // The name can be the account's own, while the description comes from the program's texts.
  const { name, description } = useProductDetails(product);
  return (
    <li>
      <button
        type="button"
        onClick={onChoose}
        className="group flex h-full w-full flex-col overflow-hidden rounded-sheet border border-border bg-card text-left transition-colors duration-120 hover:border-accent"
      >
        <ProductPicture product={product} className="h-48 w-full" />
        <span className="flex gap-3 p-4">
          <product.icon size={18} className="mt-0.5 shrink-0 text-accent" />
          <span className="min-w-0">
            <span className="block truncate font-semibold text-h3">{name}</span>
            <span className="mt-0.5 block text-list text-secondary">{description}</span>
          </span>
        </span>
      </button>
    </li>
  );
}
