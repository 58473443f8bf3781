import type { Feature } from "./Feature.ts";

let installed: readonly Feature[] = [];

/** Called once, by the assembly, before the first view is drawn. */
export function installFeatures(features: readonly Feature[]): void {
  installed = features;
}

type Contribution<Place extends keyof Feature> = FlatArray<NonNullable<Feature[Place]>[], 1>;

/** What the features put into one place, in the order of their list. */
export function contributionsTo<Place extends keyof Feature>(place: Place): Contribution<Place>[] {
  return installed.flatMap((feature): unknown => feature[place] ?? []) as Contribution<Place>[];
}
