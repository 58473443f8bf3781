import type { Feature } from "./Feature.ts";

let installed: readonly Feature[] = [];

/** Called once by `bootRenderer`, before the first view is drawn. */
export function installFeatures(features: readonly Feature[]): void {
  installed = features;
}

type Contribution<Place extends keyof Feature> = FlatArray<NonNullable<Feature[Place]>[], 1>;

/** Everything that the features have added to one place, in the order of the feature list. */
export function contributionsTo<Place extends keyof Feature>(place: Place): Contribution<Place>[] {
  return installed.flatMap((feature): unknown => feature[place] ?? []) as Contribution<Place>[];
}
