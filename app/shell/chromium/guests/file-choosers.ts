import type { FileDialogOptions } from '../../system';
import type { ProtocolSession } from '../protocol-session';

/**
 * Shows the system's dialog where a page wants files: the browser's own would open where nobody
 * sees it. `ask` answers null while nobody sees the page either.
 */
export function answerFileChoosers(
  page: ProtocolSession,
  ask: (options: FileDialogOptions) => Promise<string[]> | null,
): void {
  let isAsking = false;
  page.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
    // The user answers one question at a time.
    if (isAsking || backendNodeId === undefined) return;
    isAsking = true;
    try {
      const allowsSeveral = mode === 'selectMultiple';
      const title = allowsSeveral ? 'Choose files' : 'Choose a file';
      const files = await ask({ title, allowsSeveral });
      if (files?.length) await page.send('DOM.setFileInputFiles', { files, backendNodeId });
    } catch (error) {
      console.error('[shell] A page got no files:', error);
    } finally {
      isAsking = false;
    }
  });
  page.send('Page.setInterceptFileChooserDialog', { enabled: true }).catch(() => {});
}
