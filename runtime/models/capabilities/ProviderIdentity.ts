import type { ProviderConfig } from "../../../shared/providers.ts";

/** As much of a configured provider as is known where a question about its models comes up. */
export type ProviderIdentity = Partial<
  Pick<ProviderConfig, "id" | "name" | "baseUrl" | "apiFormat" | "capabilities" | "isEnterprise">
>;
