/*
 * Builds complete HTML pages for the browser and the response headers that go with them. A caller
 * passes a title and content to get the page, and sends it with the headers. The headers forbid
 * loading anything and allow only inline styles, so the page carries its style sheet and its logo
 * in its own markup and has to work without scripts.
 */
import { html, raw } from 'hono/html';
import { BROWSER_PAGE_STYLE } from '../../base/common/browser-page-style';

/**
 * These rules come after the shared style sheet, so they win over rules of equal specificity
 * there. They must be inserted with `raw`: escaping would turn the `>` in `.profile > span` into
 * `&gt;`, which browsers don't decode inside a style element.
 */
const STYLE = `
  form { margin: 24px -12px 0; }
  button { display: flex; align-items: center; gap: 12px; width: 100%; padding: 12px; border: 0;
    border-top: 1px solid var(--line); background: none; color: inherit; font: inherit;
    text-align: left; }
  form:has(.action) { margin: 0; }
  button.action { width: auto; border: 0; }
  .profile:hover { background: rgb(230 232 250 / 5.5%); }
  .profile > span { flex: 1; }
  .initials { display: grid; place-items: center; width: 32px; height: 32px; border-radius: 50%;
    background: color-mix(in srgb, hsl(var(--hue) 45% 32%) 44%, var(--page)); font-size: 12px;
    font-style: normal; font-weight: 600; }
  .name, .email { display: block; line-height: 20px; }
  .name { font-weight: 600; }
  .email { color: var(--muted); font-size: 13px; }
  .profile > svg, .cancel { color: var(--muted); }
  .cancel:hover { color: var(--text); }
`;

/** The application's logo. */
const MARK = html`<svg class="mark" viewBox="32 32 448 448" fill="none" aria-hidden="true">
  <rect x="32" y="32" width="448" height="448" rx="104" fill="#1c1c20" />
  <path d="M148 156c0 96 36 148 108 196 72-48 108-100 108-196" stroke="#f4f4f6"
    stroke-width="40" stroke-linecap="round" />
  <circle cx="148" cy="156" r="36" fill="#f4f4f6" /><circle cx="364" cy="156" r="36" fill="#f4f4f6" />
  <circle cx="256" cy="356" r="44" fill="#6f80ea" />
</svg>`;

/**
 * The `html` tag escapes plain strings, so `title` may contain characters such as `<`. The same
 * applies to `content` if it is a string; to insert markup, pass a result of `html`.
 */
export const renderHtmlPage = (title: string, content: unknown) => html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${title} · Vostrel</title>
    <style>${raw(BROWSER_PAGE_STYLE + STYLE)}</style>
  </head>
  <body>
    <main>${MARK}<h1>${title}</h1>${content}</main>
  </body>
</html>`;

/** Returns the HTTP headers of a page. `formTarget` is the origin to which the page's form may redirect the browser. */
export const createServicePageHeaders = (formTarget = "'self'") => ({
  'Content-Security-Policy': `default-src 'none'; style-src 'unsafe-inline'; form-action 'self' ${formTarget}; frame-ancestors 'none'; base-uri 'none'`,
  'X-Frame-Options': 'DENY',
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  // With `no-referrer`, browsers would submit the page's form with `Origin: null`, and the service would refuse it.
  'Referrer-Policy': 'same-origin',
});
