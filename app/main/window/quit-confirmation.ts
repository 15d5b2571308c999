import type { ShellWindow, ShellWindows } from '../../shell';
import {
  CONFIRMATION_ORIGIN,
  type QuitConfirmationFacts,
  quitConfirmationPage,
  quitConfirmationTexts,
} from './quit-confirmation-page';

const WIDTH = 440;
const HEIGHT = 160;

function choiceOf(address: string): boolean | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (url?.origin !== CONFIRMATION_ORIGIN) return null;
  return url.searchParams.get('choice') === 'confirm';
}

/**
 * Asks in a small window of its own; whatever goes wrong with it counts as "Cancel". The signal takes
 * the question back: the application ends whatever the answer would be.
 */
export function showQuitConfirmation(
  windows: Pick<ShellWindows, 'create'>,
  parent: ShellWindow | null,
  facts: QuitConfirmationFacts,
  signal?: AbortSignal,
): Promise<boolean> {
  const texts = quitConfirmationTexts(facts);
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
      const choice = choiceOf(url);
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

    const page = quitConfirmationPage(texts);
    contents
      .load(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
      .catch(() => settle(false));
  });
}

/** Messages are of one to four lines, and fonts differ: the page knows how tall it is. */
async function fitHeight(dialog: ShellWindow): Promise<void> {
  try {
    const height = Math.ceil(
      await dialog.contents.evaluate<number>('document.documentElement.scrollHeight'),
    );
    if (Number.isFinite(height) && height > 0 && !dialog.isDestroyed()) {
      dialog.setBounds({ ...dialog.bounds(), height });
    }
  } catch {
    // The size it was created with does as well.
  }
}
