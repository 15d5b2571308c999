/**
 * The guest script, which runs in each web page that is embedded in the application's window, and in the frames of
 * these pages. It starts before the page's own scripts, and is isolated from them. The window shows only a picture of
 * the page, so this script reports everything else that the window needs, such as the mouse cursor.
 */
import {
  type GuestLink,
  opensExternalProgram,
  PRINTING_REQUESTED,
  RECORDING_REQUESTED,
} from '../guest-messages';
import { isPrintShortcut, isReloadShortcut } from './browser-keys';
import { syncPageClipboardWithSystem, watchSelectedText } from './guest-clipboard';
import { GuestConnection } from './guest-connection';
import { watchCursorAndTooltip } from './guest-cursor';
import { preventFramesFromOpeningExternalPrograms } from './guest-external-programs';
import { watchFullScreenOrPointerLock } from './guest-full-screen';
import { interceptDateAndColorPickers } from './guest-picker-fields';
import { replaceNativeSelectPopup } from './guest-select-boxes';
import { interceptDatalistSuggestions } from './guest-suggestions';
import { watchTitleAndFavicons } from './guest-title-and-favicons';
import type { GuestEndpoint } from './guest-transport';
import { addWindowListenerThatRunsLast } from './last-listener';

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

const choose = replaceNativeSelectPopup((box) => connection.notify({ kind: 'select-box', box }));
const chooseSuggestion = interceptDatalistSuggestions((box) =>
  connection.notify({ kind: 'select-box', box }),
);
const enter = interceptDateAndColorPickers((box) => connection.notify({ kind: 'value-box', box }));
const fillClipboard = syncPageClipboardWithSystem((content) =>
  connection.notify({ kind: 'copied', content }),
);
watchSelectedText((text) => connection.notify({ kind: 'marked', text }));
// Reports title and icons only for the page itself, not for embedded frames.
if (window === window.top) {
  watchTitleAndFavicons({
    onTitle: (title) => connection.notify({ kind: 'title', title }),
    onFavicons: (urls) => connection.notify({ kind: 'favicons', urls }),
  });
}
document.addEventListener('fullscreenchange', () => connection.notify({ kind: 'full-screen' }));
const letGo = watchFullScreenOrPointerLock((isHolding) =>
  connection.notify({ kind: 'holding', isHolding }),
);
window.addEventListener(RECORDING_REQUESTED, () => connection.notify({ kind: 'recording' }));
window.addEventListener(PRINTING_REQUESTED, () => connection.notify({ kind: 'printing' }));

const refuseProgram = () => connection.notify({ kind: 'program' });
navigation.addEventListener('navigate', (event) => {
  if (!opensExternalProgram(event.destination.url)) return;
  event.preventDefault();
  refuseProgram();
});
preventFramesFromOpeningExternalPrograms(refuseProgram);

watchCursorAndTooltip((under) => connection.notify({ kind: 'cursor', ...under }));
// Disables the browser's own context menu, which would open in an invisible window and block the page there.
addWindowListenerThatRunsLast('contextmenu', (event) => event.preventDefault());
// The guest element already pastes on a middle click, so the browser must not paste as well.
addWindowListenerThatRunsLast('mouseup', (event) => {
  if (event.button === 1) event.preventDefault();
});
addWindowListenerThatRunsLast('keydown', (event) => {
  if (!event.isTrusted || event.defaultPrevented) return;
  if (isPrintShortcut(event)) connection.notify({ kind: 'printing' });
  if (!isReloadShortcut(event)) return;
  // Reloads the page. An embedded frame asks the main process to do it, because its script could reload only the frame.
  if (window === window.top) setTimeout(() => location.reload());
  else connection.notify({ kind: 'reload' });
});
