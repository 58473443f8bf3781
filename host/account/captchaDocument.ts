import { randomUUID } from "node:crypto";

/**
 * Runs in the captcha's frame: loads the account service's captcha client, shows a puzzle, and reports to the page in
 * `CaptchaMessage`s.
 */
const driver = `
const tell = (event, more) => parent.postMessage({ event, ...more }, "*");
const load = (tag, properties) =>
  new Promise((onload, onerror) =>
    document.head.append(Object.assign(document.createElement(tag), properties, { onload, onerror })),
  );
const loadScript = (path) => load("script", { src: base + path });
const loadStyle = (path) => load("link", { rel: "stylesheet", href: base + path });
new ResizeObserver(() => tell("resized", { height: document.body.offsetHeight })).observe(document.body);
Promise.all([loadScript("/captcha/core.js"), loadScript("/captcha/loader.js"), loadStyle("/captcha/style.css")])
  .then(async () => {
    if (typeof createSliderCaptcha !== "function") return tell("unavailable");
    const puzzle = await createSliderCaptcha({
      generateUrl: base + "/api/captcha/generate",
      checkUrl: base + "/api/captcha/check",
      container: "#captcha",
      onSolved: (answer) => tell("solved", { token: answer?.data?.id ?? "" }),
      onFailed: () => tell("failed"),
      onRefresh: () => tell("ready"),
      onClose: () => tell("closed"),
    });
    await puzzle.init();
    tell("ready");
  })
  .catch(() => tell("load-failed"));
`;

/**
 * The document that shows the captcha. In the main page, the account service's scripts could take the API's token and
 * run commands. Here they have no origin, and can reach only their own service.
 */
export function captchaDocument(accountService: string): { html: string; policy: string } {
  const { origin } = new URL(accountService);
  const nonce = randomUUID();
  const base = JSON.stringify(accountService).replaceAll("<", "\\u003c");
  return {
    html: `<!doctype html><meta charset="utf-8"><title>Captcha</title>
<body style="margin:0;display:flex;justify-content:center"><div id="captcha"></div>
<script nonce="${nonce}">(() => { const base = ${base};${driver}})()</script></body>`,
    policy: [
      "sandbox allow-scripts",
      "default-src 'none'",
      `script-src 'nonce-${nonce}' ${origin}`,
      `style-src 'unsafe-inline' ${origin}`,
      `img-src data: blob: ${origin}`,
      `connect-src ${origin}`,
    ].join("; "),
  };
}
