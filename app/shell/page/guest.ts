/**
 * Surrounds the page in a guest, and each frame in it: it runs before the page's scripts, in a world that
 * shares only the document with them, and tells what a picture of the page cannot show.
 */
import { type GuestLink, opensProgram, PRINTING_WANTED, RECORDING_WANTED } from '../guest-frames';
import { isPrint, isReload } from './browser-keys';
import { watchClipboard, watchMarked } from './guest-clipboard';
import { GuestConnection } from './guest-connection';
import { watchPointer } from './guest-cursor';
import { watchHead } from './guest-head';
import { watchHold } from './guest-hold';
import { forbidProgramsInFrames } from './guest-programs';
import { watchSelectBoxes } from './guest-select-boxes';
import { watchSuggestions } from './guest-suggestions';
import type { GuestEndpoint } from './guest-transport';
import { watchValueBoxes } from './guest-value-boxes';
import { listenLast } from './last-listener';

declare const shellLink: GuestLink<GuestEndpoint>;

const connection = new GuestConnection(shellLink, (order) => {
  if (order.kind === 'choose') {
    choose(order.index);
    chooseSuggestion(order.index);
  }
  if (order.kind === 'enter') enter(order.value);
  if (order.kind === 'let-go') letGo();
  if (order.kind === 'fill-clipboard') fillClipboard(order.content);
});
shellLink.provide(connection);

const choose = watchSelectBoxes((box) => connection.notify({ kind: 'select-box', box }));
const chooseSuggestion = watchSuggestions((box) => connection.notify({ kind: 'select-box', box }));
const enter = watchValueBoxes((box) => connection.notify({ kind: 'value-box', box }));
const fillClipboard = watchClipboard((content) => connection.notify({ kind: 'copied', content }));
watchMarked((text) => connection.notify({ kind: 'marked', text }));
// Frames in the page have a head, too.
if (window === window.top) {
  watchHead({
    onTitle: (title) => connection.notify({ kind: 'title', title }),
    onFavicons: (urls) => connection.notify({ kind: 'favicons', urls }),
  });
}
document.addEventListener('fullscreenchange', () => connection.notify({ kind: 'full-screen' }));
const letGo = watchHold((isHolding) => connection.notify({ kind: 'holding', isHolding }));
window.addEventListener(RECORDING_WANTED, () => connection.notify({ kind: 'recording' }));
window.addEventListener(PRINTING_WANTED, () => connection.notify({ kind: 'printing' }));

const refuseProgram = () => connection.notify({ kind: 'program' });
navigation.addEventListener('navigate', (event) => {
  if (!opensProgram(event.destination.url)) return;
  event.preventDefault();
  refuseProgram();
});
forbidProgramsInFrames(refuseProgram);

watchPointer((under) => connection.notify({ kind: 'cursor', ...under }));
// The browser's own menu would open where nobody sees it, and wait.
listenLast('contextmenu', (event) => event.preventDefault());
// The middle button would paste what was marked in this browser last: the user's own selection comes by itself.
listenLast('mouseup', (event) => {
  if (event.button === 1) event.preventDefault();
});
listenLast('keydown', (event) => {
  if (!event.isTrusted || event.defaultPrevented) return;
  if (isPrint(event)) connection.notify({ kind: 'printing' });
  if (!isReload(event)) return;
  // A frame would load only itself.
  if (window === window.top) setTimeout(() => location.reload());
  else connection.notify({ kind: 'reload' });
});
