import { VendorMark } from "../../../shell/ui/VendorMark.tsx";
import { catalogProviders } from "../../providers/providerCatalog.ts";
import { providerIcons } from "./providerIcons.ts";

interface ProviderMarkProps {
  name: string;
  /** Tells whose provider it is, whatever the user calls it. */
  baseUrl: string | undefined;
}

/** The vendor's mark, or the first letter of a name that no vendor of ours has. */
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
