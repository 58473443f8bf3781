const formats = new Map<string, Intl.DateTimeFormat>();

/**
 * Making a format takes far longer than using it, and lists show thousands of times. But each keeps to the time zone in
 * which it was made, and a laptop travels without the program being quit.
 */
export function timeFormat(locale: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${locale} ${new Date().getTimezoneOffset()} ${JSON.stringify(options)}`;
  const known = formats.get(key) ?? new Intl.DateTimeFormat(locale, options);
  formats.set(key, known);
  return known;
}
