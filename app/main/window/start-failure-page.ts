/*
 * Builds the HTML for a small dialog that shows why the start failed and offers a button to quit.
 * The reason is escaped before it is put into the markup. The inline script closes the window on a
 * click or Escape, and fits the window's height to the end of the form.
 */
import { DIALOG_HEAD } from './quit-confirmation-page';

/**
 * Inserts the `<wbr>` last, since its own `<` would otherwise be escaped too. For example, `a<b/c`
 * becomes `a&#60;b/<wbr>c`, which lets long paths wrap after a slash.
 */
const escapeHtml = (text: string) =>
  text.replace(/[<&]/g, (char) => `&#${char.charCodeAt(0)};`).replaceAll('/', '/<wbr>');

/** Returns a page that says why the application could not start. */
export const createStartFailurePage = (reason: string): string => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'nonce-start-failure'">
<title>Vostrel could not start</title>
${DIALOG_HEAD}
</head>
<body>
<h1>Vostrel could not start</h1>
<p style="-webkit-user-select: text; user-select: text; overflow-wrap: anywhere">${escapeHtml(reason)}</p>
<form><button type="button" value="confirm" autofocus>Quit</button></form>
<script nonce="start-failure">
document.querySelector('button').addEventListener('click', () => close());
addEventListener('keydown', ({ key }) => key === 'Escape' && close());
resizeTo(outerWidth, outerHeight - innerHeight + document.forms[0].offsetTop + document.forms[0].offsetHeight);
</script>
</body>
</html>`;
