import { findUsCityAndState } from "../../../shared/leads/usAddress.ts";
import { firstText } from "../database/values.ts";
import { countryCodeOf } from "./countries.ts";

export interface MapLocation {
  /** Empty if the country is not known. */
  countryCode: string;
  province?: string;
  city?: string;
}

/** The location of a map record. What its own fields lack is read from the address, if that is in the USA. */
export class MapLocationResolver {
  resolve(record: Record<string, unknown>): MapLocation {
    const country = firstText(record, ["Country", "country", "countryCode"]);
    const inTheUsa = findUsCityAndState(firstText(record, ["Address", "address", "formattedAddress"]));
    return {
      countryCode: (country && countryCodeOf(country)) || (inTheUsa ? "US" : ""),
      province: firstText(record, ["Province", "province", "State", "state"]) || inTheUsa?.state,
      city: firstText(record, ["City", "city", "locality"]) || inTheUsa?.city || undefined,
    };
  }
}
