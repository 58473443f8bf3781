/** The English table has exactly the keys of the Chinese one, or the build fails. */
export type Translated<Table> = {
  readonly [Key in keyof Table]: Table[Key] extends string ? string : Translated<Table[Key]>;
};
