const ACCENTED = /[\u00c0-\u1fff]/;

/**
 * The form in which searches compare texts, without letter case and accents: "cotacao" finds "Cotação". Kana, Hangul and
 * the vowel signs of other scripts stay, since they make another word.
 */
export function foldText(text: string): string {
  // Most texts are English or Chinese and have no accents, so they can skip the slow normalisation.
  const bare = ACCENTED.test(text)
    ? text
        .normalize("NFD")
        .replace(/[\u0300-\u036f]/g, "")
        .normalize("NFC")
    : text;
  return bare.toLowerCase();
}
