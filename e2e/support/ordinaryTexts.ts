/**
 * What traders write each day. Each of these has once been changed on its way through the program without a word, so every
 * place where texts come in or go out is tested with all of them.
 */
export const ORDINARY_TEXTS = [
  // Ranges
  ...["3~5天发货，大货30~45天", "12~15美元", "10%~15%", "周一~周五", "~20 pcs"],
  // Sizes and other signs
  ...["30*40*50 cm", "M8*20 and M10*30", "(3+2)*4*5", "* plus VAT"],
  // Limits
  ...["<5 pcs", ">500 pcs: $4.20", ">=1000", "a < b & c > d"],
  // Days
  ...["15. März: 500", "20. April: 300", "1. May", "2026年5月3日", "3-May", "15.6.26", "03/04/2027", "5月"],
  // Money
  ...["$5 - $10 per piece", "US$ 1,250.00", "€12,50", "12.50 €", "￥15.50", "12,50¹", "1.250", "1,250"],
  "12\u00a0500,00",
  // Beginnings
  ...["1. Payment: 30% deposit", "a) Lampe", "# 5", "- none -", "+49 228 1234-0", "=1+1", "@home", "---"],
  // Numbers that are names
  ...["00471", "4006381333931", "10-12", '3/4"', "1/2", "1E5", "10.20", "TB-1013"],
  // Names and addresses
  ...["hal_weber@buyer.example", "offer_2027_01.xlsx", "Müller & Söhne", "<info@buyer.example>"],
  ...["desk-lamp-with-usb-charging-port", "C:\\new\\temp\\offer.docx", "https://buyer.example/?id=1&x=2"],
  ...["李明", "Łódź", "👍🏽", "①"],
  // Signs that programs use themselves
  ...["$1", "$5 each", "$&", "{name}", "[company]", "[x]", "%s", "&amp;", "__init__"],
  // Blanks and lines
  ...["two  blanks", "a\ttab", "    four blanks", "Weg 1\n53111 Bonn", "one\n\nline between"],
] as const;

/** Cells that are empty at each end and in the middle, one with the sign that parts cells in Markdown, one of two lines. */
export const ORDINARY_TABLE = [
  ["", "Size", "Old", "New"],
  ["00471", "30*40*50", "", "4.20"],
  ["Lamp | white", '3/4"', "100", ""],
  ["Weg 1\n53111 Bonn", "10-12", "1,250.00", "12,50"],
] as const;

/** What has become of those ordinary texts that came out otherwise. A test names here what is changed on purpose. */
export function changesOf(cameOut: readonly (string | undefined)[]): Record<string, string> {
  return Object.fromEntries(
    ORDINARY_TEXTS.flatMap((text, place) => {
      const { [place]: now = "(lost)" } = cameOut;
      return now === text ? [] : [[text, now]];
    }),
  );
}
