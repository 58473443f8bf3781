// Pieces of SQL that several statements share.
import type { SQLInputValue } from "node:sqlite";

/** For a company or a search batch: neither in the trash nor merged into another. */
export function active(alias: string): string {
  return `${alias}.deleted_at IS NULL AND ${alias}.merged_into_id IS NULL`;
}

export const OUT_OF_TRASH = "deleted_at = NULL, deletion_reason = NULL, cleanup_job_id = NULL";

/** A list bound as one JSON text: it has no limit of length, and every length shares one statement. */
export const BOUND_LIST = "(SELECT value FROM json_each(?))";

/** For our own constants only; whatever comes from outside is bound. */
export function literals(texts: readonly string[]): string {
  return `(${texts.map((text) => `'${text}'`).join(", ")})`;
}

export function isBlank(column: string): string {
  return `trim(ifnull(${column}, '')) = ''`;
}

/** A piece of a WHERE clause with the values of its `?`. */
export interface Condition {
  sql: string;
  values: SQLInputValue[];
}

export function condition(sql: string, ...values: SQLInputValue[]): Condition {
  return { sql, values };
}

export function allOf(conditions: Condition[]): Condition {
  return joined(conditions, " AND ");
}

export function anyOf(conditions: Condition[]): Condition {
  return joined(conditions, " OR ");
}

function joined(conditions: Condition[], operator: string): Condition {
  return {
    sql: `(${conditions.map(({ sql }) => sql).join(operator)})`,
    values: conditions.flatMap(({ values }) => values),
  };
}

/** One of the columns contains the text, in any letter case; "%" and "_" in it are wildcards. */
export function contains(columns: string[], typed: string): Condition {
  // SQLite ends a pattern at a NUL.
  const text = typed.replaceAll("\0", " ");
  // LIKE knows the two cases of ASCII letters only. For others it picks the rows, and the slower GLOB decides.
  const loose = text.replace(/[^\P{Cased}a-zA-Z]/gu, "_");
  const exact = `*${[...text].map(globOfCharacter).join("")}*`;
  return anyOf(
    columns.map((column) => {
      const like = condition(`${column} LIKE ?`, `%${loose}%`);
      return loose === text ? like : allOf([like, condition(`${column} GLOB ?`, exact)]);
    }),
  );
}

function globOfCharacter(character: string): string {
  if (character === "%") return "*";
  if (character === "_") return "?";
  if (!/[\p{Cased}*?[]/u.test(character)) return character;
  const cases = [character, character.toLowerCase(), character.toUpperCase()];
  // The capital of "ß" is two letters.
  return `[${cases.filter((letter) => letter.length === character.length).join("")}]`;
}
