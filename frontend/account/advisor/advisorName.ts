/*
 * Turns the service's raw sex and name fields into what the advisor card can show: an icon with a
 * label, and a form of address in the current language.
 */
import { format, getTexts } from "../../shell/i18n/language.ts";
import { advisorTexts } from "../../shell/i18n/texts/advisor.ts";

export type Gender = "male" | "female" | "unknown";

export function getGenderInfo(sex: string): { icon: Gender; label: string } {
  const { gender } = getTexts(advisorTexts);
  if (sex === "男") return { icon: "male", label: gender.male };
  if (sex === "女") return { icon: "female", label: gender.female };
  // An unfamiliar word is kept as the label, and an empty one becomes the "unspecified" text.
  return { icon: "unknown", label: sex || gender.unspecified };
}

/** A Chinese name is shown as a polite address: the surname with "Mr" or "Ms". */
export function formatAdvisorDisplayName(fullName: string, gender: Gender): string {
  const texts = getTexts(advisorTexts);
  const name = fullName.trim();
  if (!name) return texts.advisorFallbackName;
  // "Anna Li" is Latin and stays whole. "王Anna" is not, since it contains a Chinese character.
  const isLatin = /[a-z]/i.test(name) && !/[\u3400-\u9fff]/.test(name);
  if (isLatin || gender === "unknown") return name;
  // Destructuring a string takes a whole code point, so a rare character stored as a surrogate
  // pair isn't cut in half.
  const [surname] = name;
  return format(gender === "male" ? texts.honorificMale : texts.honorificFemale, { surname });
}
