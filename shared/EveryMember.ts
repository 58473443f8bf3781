/**
 * Makes every member of a record required, also the optional ones. Code that copies a record member by member takes
 * this as its type: the type check then fails when a new member is forgotten there.
 */
export type EveryMember<Item> = { [Name in keyof Required<Item>]: Item[Name] };
