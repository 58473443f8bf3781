/** "WEST VIRGINIA" stands before "VIRGINIA", so that the first name found in a text is the right one. */
export const US_STATES: readonly (readonly [name: string, code: string])[] = Object.entries({
  "DISTRICT OF COLUMBIA": "DC",
  "WEST VIRGINIA": "WV",
  ALABAMA: "AL",
  ALASKA: "AK",
  ARIZONA: "AZ",
  ARKANSAS: "AR",
  CALIFORNIA: "CA",
  COLORADO: "CO",
  CONNECTICUT: "CT",
  DELAWARE: "DE",
  FLORIDA: "FL",
  GEORGIA: "GA",
  HAWAII: "HI",
  IDAHO: "ID",
  ILLINOIS: "IL",
  INDIANA: "IN",
  IOWA: "IA",
  KANSAS: "KS",
  KENTUCKY: "KY",
  LOUISIANA: "LA",
  MAINE: "ME",
  MARYLAND: "MD",
  MASSACHUSETTS: "MA",
  MICHIGAN: "MI",
  MINNESOTA: "MN",
  MISSISSIPPI: "MS",
  MISSOURI: "MO",
  MONTANA: "MT",
  NEBRASKA: "NE",
  NEVADA: "NV",
  "NEW HAMPSHIRE": "NH",
  "NEW JERSEY": "NJ",
  "NEW MEXICO": "NM",
  "NEW YORK": "NY",
  "NORTH CAROLINA": "NC",
  "NORTH DAKOTA": "ND",
  OHIO: "OH",
  OKLAHOMA: "OK",
  OREGON: "OR",
  PENNSYLVANIA: "PA",
  "RHODE ISLAND": "RI",
  "SOUTH CAROLINA": "SC",
  "SOUTH DAKOTA": "SD",
  TENNESSEE: "TN",
  TEXAS: "TX",
  UTAH: "UT",
  VERMONT: "VT",
  VIRGINIA: "VA",
  WASHINGTON: "WA",
  WISCONSIN: "WI",
  WYOMING: "WY",
});

export const US_STATE_CODES: ReadonlySet<string> = new Set(US_STATES.map(([, code]) => code));

/** Finds city and state in an address that contains something like "Austin, TX 78701". */
export function findUsCityAndState(address: string): { city: string; state: string } | undefined {
  const [, city = "", letters = ""] = /(?:^|,)([^,]+),\s*([a-z]{2})\s+\d{5}/i.exec(address) ?? [];
  const state = letters.toUpperCase();
  return US_STATE_CODES.has(state) ? { city: city.trim(), state } : undefined;
}
