/*
 * Builds a complete HTML document in memory and exports it as a data URL, so it can be displayed
 * without a server or a file. The page contains no script, so the restart button, found by its
 * shared ID, has to be wired up from outside.
 */
import { RECOVERY_STYLE, RECOVERY_TEXTS, RESTART_BUTTON_ID } from '../../shared/recovery-page';
import darkArtwork from './recovery-artwork/dark.png';
import lightArtwork from './recovery-artwork/light.png';

const page = `<!doctype html>
<html lang="en" style="background: #17181d">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">
<title>Vostrel — ${RECOVERY_TEXTS.title}</title>
<style>${RECOVERY_STYLE}</style>
</head>
<body>
<main class="recovery" role="alert">
<div class="recovery__content">
<div class="recovery__artwork" aria-hidden="true"><img class="is-light" src="${lightArtwork}" alt=""><img class="is-dark" src="${darkArtwork}" alt=""></div>
<h1>${RECOVERY_TEXTS.title}</h1>
<p>${RECOVERY_TEXTS.message}</p>
<button type="button" id="${RESTART_BUTTON_ID}">${RECOVERY_TEXTS.restart}</button>
</div>
</main>
</body>
</html>`;

/**
 * The encoding is essential: the page contains `#17181d`, and a bare `#` in a URL would start the
 * fragment and cut the document off there.
 */
export const RENDERER_RECOVERY_URL = `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
