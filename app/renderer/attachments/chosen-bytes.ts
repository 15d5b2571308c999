/**
 * Stores the contents of an account's chosen files in the browser's private file system, where they are kept after the
 * window is closed. If that fails, the user has to choose the file again.
 */
export class ChosenBytes {
  constructor(private readonly accountId: string) {}

  async keep(id: string, file: File): Promise<void> {
    try {
      const handle = await (await this.folder()).getFileHandle(id, { create: true });
      const writing = await handle.createWritable();
      await writing.write(file);
      await writing.close();
    } catch {
      // The file is still available until the window is closed.
    }
  }

  /** Returns null if the file doesn't exist or wasn't written completely. */
  async read(id: string, size: number): Promise<ArrayBuffer | null> {
    try {
      const handle = await (await this.folder()).getFileHandle(id);
      const file = await handle.getFile();
      return file.size === size ? await file.arrayBuffer() : null;
    } catch {
      return null;
    }
  }

  async removeUnless(isNeeded: (id: string) => boolean): Promise<void> {
    try {
      const folder = await this.folder();
      for await (const id of folder.keys()) {
        if (!isNeeded(id)) await folder.removeEntry(id);
      }
    } catch {
      // The next call removes the remaining files.
    }
  }

  private async folder(): Promise<FileSystemDirectoryHandle> {
    const root = await navigator.storage.getDirectory();
    const name = `chosen-files-${encodeURIComponent(this.accountId)}`;
    return root.getDirectoryHandle(name, { create: true });
  }
}
