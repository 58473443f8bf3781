// Pieces of SQL that several statements share.
import type { SQLInputValue } from "node:sqlite";

/** SQL condition: the company or search batch is neither in the trash nor merged into another. */
export function active(alias: string): string {
  return `${alias}.deleted_at IS NULL AND ${alias}.merged_into_id IS NULL`;
}

export const OUT_OF_TRASH = "deleted_at = NULL, deletion_reason = NULL, cleanup_job_id = NULL";

/** Takes a list as one JSON value, so it can have any length, and one prepared statement serves every length. */
export const BOUND_LIST = "(SELECT value FROM json_each(?))";

/** Nothing is escaped here, so use it only for constants of this program. Values from outside have to be bound. */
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
  // To SQLite a search pattern ends at a NUL character.
  const text = typed.replaceAll("\0", " ");
  // LIKE ignores upper and lower case only for ASCII letters. So its pattern has a wildcard for each other letter, and
  // the slower GLOB then checks the rows found.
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
  // Leaves out a capital that takes two letters, such as "SS" for "ß".
  return `[${cases.filter((letter) => letter.length === character.length).join("")}]`;
}
