import { realpath } from 'node:fs/promises';
import { isInside } from './contained-path';

/** The folders that the desktop lets this process work in. */
export class ProjectPaths {
  #paths: string[] = [];
  #settled = () => {};
  readonly #first = new Promise<void>((resolve) => {
    this.#settled = resolve;
  });

  replace(paths: string[]): void {
    this.#paths = paths;
    this.#settled();
  }

  /** The folder's real place, or null when it is not one of these or lies in none of them. */
  async find(folder: string, firstListMs = 5_000): Promise<string | null> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, firstListMs);
    });
    await Promise.race([this.#first, late]);
    clearTimeout(timer);
    const place = await realpath(folder).catch(() => null);
    if (!place) return null;
    for (const path of this.#paths) {
      const root = await realpath(path).catch(() => null);
      if (root && isInside(root, place)) return place;
    }
    return null;
  }
}
