/** The public libraries and fonts that a widget may load. */
export const CDN_ALLOWLIST: readonly string[] = [
  "https://cdn.jsdelivr.net",
  "https://unpkg.com",
  "https://cdnjs.cloudflare.com",
  "https://esm.sh",
  "https://cdn.tailwindcss.com",
  "https://fonts.googleapis.com",
  "https://fonts.gstatic.com",
];

const cdns = CDN_ALLOWLIST.join(" ");

/**
 * The content security policy for HTML that a model has written. It holds in the chat, and when a picture is taken of
 * the HTML.
 */
export const WIDGET_POLICY = [
  "default-src 'none';",
  `script-src 'unsafe-inline' ${cdns};`,
  `style-src 'unsafe-inline' ${cdns};`,
  `img-src data: blob: ${cdns};`,
  `media-src data: blob: ${cdns};`,
  `connect-src ${cdns};`,
  `font-src data: ${cdns};`,
].join(" ");
