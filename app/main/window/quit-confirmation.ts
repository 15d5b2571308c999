import type { ShellWindow, ShellWindows } from '../../shell';
import {
  CONFIRMATION_ORIGIN,
  createQuitConfirmationPage,
  getQuitConfirmationTexts,
  type QuitConsequences,
} from './quit-confirmation-page';

const WIDTH = 440;
const HEIGHT = 160;

function readChoice(address: string): boolean | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (url?.origin !== CONFIRMATION_ORIGIN) return null;
  return url.searchParams.get('choice') === 'confirm';
}

/**
 * Asks the user in a small window whether to quit. Any failure counts as "Cancel". If the signal aborts, the window
 * closes and the result is true, because the application then quits in any case.
 */
export function showQuitConfirmation(
  windows: Pick<ShellWindows, 'create'>,
  parent: ShellWindow | null,
  facts: QuitConsequences,
  signal?: AbortSignal,
): Promise<boolean> {
  const texts = getQuitConfirmationTexts(facts);
  const dialog = windows.create({
    title: texts.title,
    width: WIDTH,
    height: HEIGHT,
    resizable: false,
    ...(parent && !parent.isDestroyed() && { parent }),
  });
  dialog.setMaximizable(false);
  const { contents } = dialog;

  return new Promise((resolve) => {
    const settle = (confirmed: boolean) => {
      resolve(confirmed);
      if (!dialog.isDestroyed()) dialog.destroy();
    };
    signal?.addEventListener('abort', () => settle(true), { once: true });
    contents.on('will-navigate', (navigation, url) => {
      navigation.preventDefault();
      const choice = readChoice(url);
      if (choice !== null) settle(choice);
    });
    contents.on('key-input', (input, { type, key }) => {
      if (type !== 'keyDown' || key !== 'Escape') return;
      input.preventDefault();
      settle(false);
    });
    contents.on('process-gone', () => settle(false));
    contents.on('load-failed', ({ isMainFrame }) => {
      if (isMainFrame) settle(false);
    });
    contents.onNewWindow(() => {});
    dialog.on('closed', () => settle(false));
    dialog.on('ready-to-show', async () => {
      await fitHeight(dialog);
      if (!dialog.isDestroyed()) dialog.show();
    });

    const page = createQuitConfirmationPage(texts);
    contents
      .load(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
      .catch(() => settle(false));
  });
}

/** Adapts the window's height to its page, because the length of the message and the font vary. */
async function fitHeight(dialog: ShellWindow): Promise<void> {
  try {
    const height = Math.ceil(
      await dialog.contents.evaluate<number>('document.documentElement.scrollHeight'),
    );
    if (Number.isFinite(height) && height > 0 && !dialog.isDestroyed()) {
      dialog.setBounds({ ...dialog.bounds(), height });
    }
  } catch {}
}
