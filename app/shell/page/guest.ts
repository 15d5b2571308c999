/**
 * The guest script. It runs in a guest page and in each of its frames, before the page's own scripts. It runs
 * in an isolated world, which shares only the DOM with them. It reports what the guest element needs besides
 * the picture of the page, such as the mouse cursor.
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
// Embedded frames have titles and icons too, which must not be reported.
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
// The browser's own context menu would open in an invisible window, and block the page there.
listenLast('contextmenu', (event) => event.preventDefault());
// After a click with the middle button, the browser would paste the text that was last selected in the guest
// page. The text that the user has selected elsewhere is pasted by the guest element.
listenLast('mouseup', (event) => {
  if (event.button === 1) event.preventDefault();
});
listenLast('keydown', (event) => {
  if (!event.isTrusted || event.defaultPrevented) return;
  if (isPrint(event)) connection.notify({ kind: 'printing' });
  if (!isReload(event)) return;
  // An embedded frame could only reload itself.
  if (window === window.top) setTimeout(() => location.reload());
  else connection.notify({ kind: 'reload' });
});
