export function columnLetters(ci: number): string {
  let letters = "";
  for (let rest = ci + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  }
  return letters;
}

export function formatAddress(ci: number, ri: number): string {
  return `${columnLetters(ci)}${ri + 1}`;
}

/** Reads an address such as "B12", also in small letters or with dollar signs. */
export function parseAddress(address: string): [ci: number, ri: number] | undefined {
  const [, letters, digits] = /^\$?([A-Z]+)\$?(\d+)$/.exec(address.toUpperCase()) ?? [];
  if (!letters || Number(digits) < 1) return undefined;
  let column = 0;
  for (const letter of letters) column = column * 26 + letter.charCodeAt(0) - 64;
  return [column - 1, Number(digits) - 1];
}
