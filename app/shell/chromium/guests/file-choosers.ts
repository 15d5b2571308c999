import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { FileDialogOptions } from '../../system';

/** Shows the system's file dialog instead of the browser's, which would be invisible. */
export class FileChoosers {
  private isAsking = false;

  constructor(private readonly ask: (options: FileDialogOptions) => Promise<string[]> | null) {}

  answer(page: ProtocolSession): void {
    page.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
      // Ignores a page's request to choose files while a file dialog is open, because there can be only one.
      if (this.isAsking || backendNodeId === undefined) return;
      this.isAsking = true;
      try {
        const allowsSeveral = mode === 'selectMultiple';
        const title = allowsSeveral ? 'Choose files' : 'Choose a file';
        const files = await this.ask({ title, allowsSeveral });
        if (files?.length) await page.send('DOM.setFileInputFiles', { files, backendNodeId });
      } catch (error) {
        console.error('[shell] Could not pass the chosen files to a page:', error);
      } finally {
        this.isAsking = false;
      }
    });
    page.send('Page.setInterceptFileChooserDialog', { enabled: true }).catch(() => {});
  }
}
