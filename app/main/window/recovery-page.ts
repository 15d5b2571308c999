import { RESTART_BUTTON_ID } from '../../shared/recovery-page';
import darkArtwork from './recovery-artwork/dark.png';
import lightArtwork from './recovery-artwork/light.png';

const page = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">
<title>Vostrel — Something went wrong</title>
<style>
  * { box-sizing: border-box; }
  html { height: 100%; background: #161618; color-scheme: dark; }
  body { display: grid; min-height: 100%; margin: 0; padding: 24px; place-items: center; color: #ededf0; font: 13px/20px system-ui, sans-serif; }
  main { max-width: 400px; text-align: center; }
  .artwork { width: 80px; height: 80px; margin: 0 auto 20px; }
  .artwork img { display: block; width: 100%; height: 100%; }
  .artwork .dark, body.dark .artwork .light { display: none; }
  body.dark .artwork .dark { display: block; }
  @media (prefers-color-scheme: dark) {
    body:not(.light) .artwork .light { display: none; }
    body:not(.light) .artwork .dark { display: block; }
  }
  h1 { margin: 0 0 8px; font-size: 17px; line-height: 24px; font-weight: 600; }
  p { margin: 0 0 24px; color: #a9a9b3; text-wrap: balance; }
  button { height: 32px; padding: 0 16px; border: 0; border-radius: 6px; background: #ededf0; color: #1b1b1f; font: inherit; font-weight: 500; }
  button:hover { background: #ffffff; }
  button:focus-visible { outline: 2px solid #8291ee; outline-offset: 2px; }
</style>
</head>
<body>
<main role="alert">
<div class="artwork" aria-hidden="true"><img class="light" src="${lightArtwork}" alt=""><img class="dark" src="${darkArtwork}" alt=""></div>
<h1>Something went wrong</h1>
<p>Vostrel couldn’t display this screen. Restart the app to try again.</p>
<button type="button" id="${RESTART_BUTTON_ID}">Restart app</button>
</main>
</body>
</html>`;

export const RENDERER_RECOVERY_URL = `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
