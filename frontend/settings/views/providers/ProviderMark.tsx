import { VendorMark } from "../../../shell/ui/VendorMark.tsx";
import { catalogProviders } from "../../providers/providerCatalog.ts";
import { providerIcons } from "./providerIcons.ts";

interface ProviderMarkProps {
  name: string;
  /** The provider's address. The logo is chosen by it, since the user can change the name. */
  baseUrl: string | undefined;
}

/** The provider's logo or, if the address is none of a known provider, the first letter of the name. */
export function ProviderMark({ name, baseUrl }: ProviderMarkProps) {
  const [id] = catalogProviders.find(([, catalog]) => catalog.baseUrl === baseUrl) ?? [];
  return (
    <span
      aria-hidden
      className="grid size-9 shrink-0 place-items-center rounded-row bg-sunken font-semibold text-h3 text-secondary"
    >
      {id ? <VendorMark icon={providerIcons[id]} className="size-5" /> : [...name.trim()][0]?.toUpperCase()}
    </span>
  );
}
