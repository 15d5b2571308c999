import { html, raw } from 'hono/html';

const STYLE = `
  :root { color-scheme: light dark; --page: #f6f6f4; --card: #fff; --line: #e2e2dd; --text: #1c1c1a;
    --muted: #6a6a64; --accent: #4b5bdc; --accent-soft: #eceefc; }
  @media (prefers-color-scheme: dark) {
    :root { --page: #161615; --card: #1f1f1d; --line: #33332f; --text: #f0f0ec; --muted: #a3a39b;
      --accent: #97a3ff; --accent-soft: #2a2d45; }
  }
  * { box-sizing: border-box; }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 24px;
    background: var(--page); color: var(--text); font: 15px/1.5 Inter, system-ui, sans-serif; }
  main { width: 100%; max-width: 400px; padding: 32px; background: var(--card);
    border: 1px solid var(--line); border-radius: 16px; box-shadow: 0 12px 40px rgb(0 0 0 / 8%); }
  .mark { width: 40px; height: 40px; }
  h1 { margin: 16px 0 4px; font-size: 21px; line-height: 1.3; letter-spacing: -0.01em; text-wrap: balance; }
  p { margin: 0; color: var(--muted); }
  form, .actions { display: grid; gap: 8px; margin-top: 24px; }
  button { font: inherit; color: inherit; cursor: pointer; border-radius: 10px; }
  button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
  .action { padding: 10px 16px; border-radius: 10px; text-align: center; text-decoration: none;
    font-weight: 600; background: var(--accent); color: var(--card); }
  .action:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
  .profile { display: grid; grid-template-columns: auto 1fr; gap: 0 12px; align-items: center;
    padding: 12px; text-align: left; background: none; border: 1px solid var(--line); }
  .profile:hover { border-color: var(--accent); background: var(--accent-soft); }
  .initial { grid-row: span 2; width: 36px; height: 36px; display: grid; place-items: center;
    border-radius: 50%; background: var(--accent-soft); color: var(--accent); font-weight: 600; }
  .name { font-weight: 600; }
  .email { color: var(--muted); font-size: 13px; }
  .cancel { margin-top: 8px; padding: 8px; background: none; border: 0; color: var(--muted); }
  .cancel:hover { color: var(--text); }
`;

/** The application's own mark. */
const MARK = html`<svg class="mark" viewBox="32 32 448 448" fill="none" aria-hidden="true">
  <rect x="32" y="32" width="448" height="448" rx="104" fill="#1c1c20" />
  <path d="M148 156c0 96 36 148 108 196 72-48 108-100 108-196" stroke="#f4f4f6"
    stroke-width="40" stroke-linecap="round" />
  <circle cx="148" cy="156" r="36" fill="#f4f4f6" /><circle cx="364" cy="156" r="36" fill="#f4f4f6" />
  <circle cx="256" cy="356" r="44" fill="#6f80ea" />
</svg>`;

export const servicePage = (title: string, content: unknown) => html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${title} · Vostrel</title>
    <style>${raw(STYLE)}</style>
  </head>
  <body>
    <main>${MARK}<h1>${title}</h1>${content}</main>
  </body>
</html>`;

/** `formTarget` is where the answer of a form on the page leads. */
export const servicePageHeaders = (formTarget = "'self'") => ({
  'Content-Security-Policy': `default-src 'none'; style-src 'unsafe-inline'; form-action 'self' ${formTarget}; frame-ancestors 'none'; base-uri 'none'`,
  'X-Frame-Options': 'DENY',
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  // With none at all the form would be sent without its origin.
  'Referrer-Policy': 'same-origin',
});
