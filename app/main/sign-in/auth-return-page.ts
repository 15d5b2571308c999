/*
 * Builds the HTML page that the browser shows at the end of a sign-in, and the headers to send
 * with it. The script in the page and the hash in the `Content-Security-Policy` header come from
 * the same constant, so page and headers belong together.
 */
import { createHash } from 'node:crypto';
import { BROWSER_PAGE_STYLE } from '../../../base/common/browser-page-style';
import { resolveAppProtocolScheme } from '../release-configuration';
import { isLinkSchemeRegistered } from './link-scheme';
import icon from './return-icon.png';

export interface AuthReturnPageFacts {
  title: string;
  message: string;
  autoOpen?: boolean;
}

/**
 * Opens the application, but only while this browser page has the focus. Otherwise, the browser's confirmation dialog
 * could receive what the user is typing in another window.
 */
const HANDOFF_SCRIPT = `
try { history.replaceState(null, '', location.pathname); } catch {}
const link = document.getElementById('open');
if (link && link.dataset.autoOpen === 'true') {
  setTimeout(() => { try { if (document.hasFocus()) location.href = link.href; } catch {} }, 300);
}
`;

/**
 * The browser runs an inline script only if its hash matches this one. The hash covers the exact
 * text between the script tags, so even a space added around the script in the template would stop
 * it from running.
 */
const scriptDigest = createHash('sha256').update(HANDOFF_SCRIPT).digest('base64');

export const AUTH_RETURN_HEADERS: Record<string, string> = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  'Content-Security-Policy': `default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'sha256-${scriptDigest}'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'`,
};

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/**
 * Replaces in a single pass, so the `&` of an inserted entity isn't escaped again: `R&D` becomes
 * `R&amp;D`.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (mark) => ENTITIES[mark] ?? mark);

/** Returns a link that only brings the application to the front. */
export const resolveAuthReturnUrl = () => `${resolveAppProtocolScheme()}://auth/return`;

/**
 * Without a registered scheme there is no element with the ID `open`, so the page's script finds
 * no link and does nothing.
 */
const returnLink = (autoOpen: boolean) =>
  isLinkSchemeRegistered()
    ? `<a class="action" id="open" href="${resolveAuthReturnUrl()}" data-auto-open="${autoOpen}">Open Vostrel</a>
<p class="hint">If Vostrel doesn’t open automatically, use the button above.<br>You can close this tab after returning to the app.</p>`
    : '<p class="hint">You can close this tab.</p>';

/**
 * `title` and `message` must be plain text, because markup in them is escaped and shown literally.
 */
export function authReturnPage({ title, message, autoOpen = false }: AuthReturnPageFacts): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)} · Vostrel</title>
<style>${BROWSER_PAGE_STYLE}</style>
</head>
<body>
<main>
<img class="mark" src="${icon}" alt="Vostrel">
<h1>${escapeHtml(title)}</h1>
<p>${escapeHtml(message)}</p>
${returnLink(autoOpen)}
</main>
<script>${HANDOFF_SCRIPT}</script>
</body>
</html>`;
}
