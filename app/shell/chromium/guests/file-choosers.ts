import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { FileDialogOptions } from '../../system';

/**
 * Shows the system's dialog where a page or a frame in it wants files: the browser's own would open where
 * nobody sees it. `ask` answers null while nobody sees the page either.
 */
export class FileChoosers {
  private isAsking = false;

  constructor(private readonly ask: (options: FileDialogOptions) => Promise<string[]> | null) {}

  answer(page: ProtocolSession): void {
    page.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
      // The user answers one question at a time.
      if (this.isAsking || backendNodeId === undefined) return;
      this.isAsking = true;
      try {
        const allowsSeveral = mode === 'selectMultiple';
        const title = allowsSeveral ? 'Choose files' : 'Choose a file';
        const files = await this.ask({ title, allowsSeveral });
        if (files?.length) await page.send('DOM.setFileInputFiles', { files, backendNodeId });
      } catch (error) {
        console.error('[shell] A page got no files:', error);
      } finally {
        this.isAsking = false;
      }
    });
    page.send('Page.setInterceptFileChooserDialog', { enabled: true }).catch(() => {});
  }
}
