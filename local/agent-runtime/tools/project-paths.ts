import { realpath } from 'node:fs/promises';
import { isPathInside } from './contained-path';

/** The folders in which the desktop application allows this process to work. */
export class PermittedFolders {
  #paths: string[] = [];
  #settled = () => {};
  readonly #first = new Promise<void>((resolve) => {
    this.#settled = resolve;
  });

  replace(paths: string[]): void {
    this.#paths = paths;
    this.#settled();
  }

  /**
   * Returns the real path of a folder, or null if it isn't in one of the permitted folders. If the desktop hasn't sent
   * the list of permitted folders yet, waits for it.
   */
  async find(folder: string, firstListMs = 5_000): Promise<string | null> {
    let timer: NodeJS.Timeout | undefined;
    const timeout = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, firstListMs);
    });
    await Promise.race([this.#first, timeout]);
    clearTimeout(timer);
    const realFolder = await realpath(folder).catch(() => null);
    if (!realFolder) return null;
    for (const path of this.#paths) {
      const root = await realpath(path).catch(() => null);
      if (root && isPathInside(root, realFolder)) return realFolder;
    }
    return null;
  }
}
