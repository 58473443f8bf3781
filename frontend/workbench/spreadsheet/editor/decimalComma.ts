const AMOUNT = /^\s*[€£$¥]?\s*([-+]?)(\d{1,3}(?:\.\d{3})+|\d+),(\d+)\s*[€£$¥]?\s*$/;

/** The number of "3,95", "1.250,5" or "0,125". In "1,250" the comma may as well part the thousands: that gives nothing. */
export function readDecimalComma(text: string): number | undefined {
  const [, sign, whole = "", decimals = ""] = AMOUNT.exec(text) ?? [];
  if (!decimals || (decimals.length === 3 && /^[1-9]\d{0,2}$/.test(whole))) return undefined;
  return Number(`${sign}${whole.replaceAll(".", "")}.${decimals}`);
}
