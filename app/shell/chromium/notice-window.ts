import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserProcess } from '../../../base/node/browser-process';
import { removeTree } from '../../../base/node/remove-tree';

const WIDTH = 440;
const HEIGHT = 220;

/** Shows a page in a browser that needs none of the user's own folders, until its window is closed. */
export async function showNotice(executable: string, page: string): Promise<void> {
  const profileFolder = await mkdtemp(join(tmpdir(), 'notice-'));
  try {
    const browser = BrowserProcess.launch({
      executable,
      profileFolder,
      arguments: [
        `--app=data:text/html;charset=utf-8,${encodeURIComponent(page)}`,
        `--window-size=${WIDTH},${HEIGHT}`,
      ],
    });
    const { connection } = browser;
    // On macOS a browser goes on without windows.
    connection.on('Target.targetDestroyed', () => void browser.close());
    connection
      .send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] })
      .catch(() => {});
    await browser.ended();
  } finally {
    await removeTree(profileFolder);
  }
}
