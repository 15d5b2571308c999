/**
 * Stores copies of the files attached to unsent prompts in the origin private file system (OPFS), so that they can be
 * restored after a restart.
 */
export class ChosenFileContents {
  constructor(private readonly accountId: string) {}

  async keep(id: string, file: File): Promise<void> {
    try {
      const handle = await (await this.folder()).getFileHandle(id, { create: true });
      const writing = await handle.createWritable();
      await writing.write(file);
      await writing.close();
    } catch {
      // Ignore a failure to save the copy: it is only needed after a restart, and the file can still be sent now.
    }
  }

  /** Returns the content of a file, or null if its copy is missing or incomplete. */
  async read(id: string, size: number): Promise<ArrayBuffer | null> {
    try {
      const folder = await this.folder();
      const handle = await folder.getFileHandle(id);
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
    } catch {}
  }

  private async folder(): Promise<FileSystemDirectoryHandle> {
    const root = await navigator.storage.getDirectory();
    const name = `chosen-files-${encodeURIComponent(this.accountId)}`;
    return root.getDirectoryHandle(name, { create: true });
  }
}
