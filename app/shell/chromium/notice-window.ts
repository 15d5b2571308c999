import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserProcess } from '../../../base/node/browser-process';
import { deleteFileOrFolder } from '../../../base/node/remove-tree';

const WIDTH = 440;
const HEIGHT = 220;

/**
 * Shows an HTML page in a separate browser, and waits until the user has closed its window. The browser has a temporary
 * profile, so this works even if the application's own folders can't be used.
 */
export async function showPageInSeparateBrowser(browserPath: string, html: string): Promise<void> {
  const profileFolder = await mkdtemp(join(tmpdir(), 'notice-'));
  try {
    const browser = BrowserProcess.launch({
      executable: browserPath,
      profileFolder,
      arguments: [
        `--app=data:text/html;charset=utf-8,${encodeURIComponent(html)}`,
        `--window-size=${WIDTH},${HEIGHT}`,
      ],
    });
    const { connection } = browser;
    // Closes the browser together with its window. On macOS, it would otherwise keep running.
    connection.on('Target.targetDestroyed', () => void browser.close());
    connection
      .send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] })
      .catch(() => {});
    await browser.ended();
  } finally {
    await deleteFileOrFolder(profileFolder);
  }
}
