/**
 * A record with no member left out, not even an optional one. For whoever rebuilds a record member by member: without it,
 * a new member would be lost there unseen.
 */
export type EveryMember<Item> = { [Name in keyof Required<Item>]: Item[Name] };
