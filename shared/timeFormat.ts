const formats = new Map<string, Intl.DateTimeFormat>();

/**
 * Creating a format takes far longer than using it, and lists show thousands of times, so formats are kept. Each is
 * bound to the time zone in which it was created, so a laptop that has travelled needs a new one.
 */
export function timeFormat(locale: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${locale} ${new Date().getTimezoneOffset()} ${JSON.stringify(options)}`;
  const known = formats.get(key) ?? new Intl.DateTimeFormat(locale, options);
  formats.set(key, known);
  return known;
}
