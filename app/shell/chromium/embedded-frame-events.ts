import type { ProtocolSession } from '../../../base/node/browser-session';
import type { PageKey } from '../page-messages';
import { EmbeddedFrames } from './guests/embedded-frames';

const BINDING = '__applicationKey';

/**
 * The script for embedded frames. It reports keyboard shortcuts to the main process, except those for quitting,
 * editing, searching, printing and zooming. In the browser's PDF viewer, it also reports links and requests to save the
 * file.
 */
const SCRIPT = `(() => {
  const tell = globalThis.${BINDING};
  delete globalThis.${BINDING};
  addEventListener('keydown', (event) => {
    const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
    if (!event.isTrusted) return;
    // Uses the key code, because \`key\` isn't a Latin letter on every keyboard.
    const letter = keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode) : key;
    const isCommand = (ctrlKey || metaKey) && !altKey && /^[^acfpqvxyz0+=-]$/i.test(letter);
    if (!isCommand && !/^F(1|5|12)$/.test(key)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    tell(JSON.stringify({
      key, code, keyCode, control: ctrlKey, shift: shiftKey, alt: altKey, meta: metaKey, isAutoRepeat: repeat,
    }));
  }, true);
  const { tabs, windows, fileSystem } = globalThis.chrome ?? {};
  const follow = (...request) => tell(JSON.stringify(request.at(-1)));
  if (tabs) Object.assign(tabs, { update: follow, create: follow });
  if (windows) windows.create = follow;
  if (!fileSystem) return;
  addEventListener('save', (event) => {
    if (event.detail !== 'ORIGINAL') return;
    event.stopImmediatePropagation();
    tell('{"isSave":true}');
  }, true);
  const { chooseEntry } = fileSystem;
  fileSystem.chooseEntry = (options, ...rest) => {
    const { originalUrl } = document.querySelector('pdf-viewer');
    const suggestedName = new URLSearchParams(originalUrl.split('#')[1]).get('name') ?? options.suggestedName;
    return chooseEntry({ ...options, suggestedName }, ...rest);
  };
})();`;

/**
 * Watches the frames that run in a process of their own, such as the browser's PDF viewer. Reports their shortcuts,
 * links, and requests to save the file, so that the browser doesn't handle these itself, for example by opening another
 * window.
 */
export function forwardEmbeddedFrameEvents(
  page: ProtocolSession,
  onShortcut: (key: PageKey) => void,
  onLinkClick: (url: string) => void,
  onSaveRequest: () => void,
): void {
  const frames = new EmbeddedFrames(page, (session) => {
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      const message = JSON.parse(payload) as PageKey | { url: string } | { isSave: true };
      if ('url' in message) onLinkClick(message.url);
      else if ('isSave' in message) onSaveRequest();
      else onShortcut(message);
    });
    return Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: SCRIPT }),
    ]);
  });
  frames.follow().catch(() => {});
}
