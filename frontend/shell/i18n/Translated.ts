/** The type of an English text table. It must have exactly the keys of the Chinese one, or the type check fails. */
export type Translated<Table> = {
  readonly [Key in keyof Table]: Table[Key] extends string ? string : Translated<Table[Key]>;
};
