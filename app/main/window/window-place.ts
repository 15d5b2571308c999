import { readFileSync } from 'node:fs';
import { recordOf } from '../../../base/common/is-record';
import { writePrivateFileAtomically } from '../../../base/node/private-file';
import type { Rectangle, ShellWindow } from '../../shell';

const RESTING_MS = 500;

/** Checked by hand: the window opens before any library has been read. */
function readRectangle(text: string): Rectangle | null {
  const { x, y, width, height } = recordOf(JSON.parse(text)) as Partial<Rectangle>;
  const isWhole = [x, y, width, height].every(Number.isSafeInteger);
  const place = { x, y, width, height } as Rectangle;
  return isWhole && place.width > 0 && place.height > 0 ? place : null;
}

export interface WindowPlace {
  /** Null at the first start, and when nobody can read it. */
  last(): Rectangle | null;
  follow(window: ShellWindow): void;
  /** What was learnt last is on the disk. */
  saved(): Promise<void>;
}

/** Where the window is and how large, so that the next start opens it there. */
export function keepWindowPlace(file: () => string): WindowPlace {
  let known: Rectangle | null = null;
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();

  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const text = JSON.stringify(known);
    writing = writing
      .then(() => writePrivateFileAtomically(file(), text))
      .catch((error) => console.warn('[window] Its place will not be remembered:', error));
  };

  return {
    last() {
      if (known) return known;
      try {
        return readRectangle(readFileSync(file(), 'utf8'));
      } catch {
        return null;
      }
    },
    follow(window) {
      const learn = () => {
        if (window.isFullScreen() || window.isMinimized()) return;
        known = window.bounds();
        clearTimeout(timer);
        timer = setTimeout(save, RESTING_MS).unref();
      };
      window.on('resize', learn);
      window.on('move', learn);
    },
    saved() {
      if (timer) save();
      return writing;
    },
  };
}
