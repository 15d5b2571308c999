import { readFileSync } from 'node:fs';
import { recordOf } from '../../../base/common/is-record';
import { writePrivateFileAtomically } from '../../../base/node/private-file';
import type { Rectangle, ShellWindow } from '../../shell';

const RESTING_MS = 500;

/** Of a maximized window, the place and size that its user gets back. */
interface LastPlace extends Rectangle {
  isMaximized?: boolean;
}

/** Checked by hand: the window opens before any library has been read. */
function readPlace(text: string): LastPlace | null {
  const { x, y, width, height, isMaximized } = recordOf(JSON.parse(text)) as Partial<LastPlace>;
  const isWhole = [x, y, width, height].every(Number.isSafeInteger);
  const place = { x, y, width, height } as Rectangle;
  if (!isWhole || place.width <= 0 || place.height <= 0) return null;
  return isMaximized === true ? { ...place, isMaximized } : place;
}

export interface WindowPlace {
  /** Null at the first start, and when nobody can read it. */
  last(): LastPlace | null;
  follow(window: ShellWindow): void;
  /** What was learnt last is on the disk. */
  saved(): Promise<void>;
}

/** Where the window is and how large, so that the next start opens it there. */
export function keepWindowPlace(file: () => string): WindowPlace {
  let known: LastPlace | null = null;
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

  const last = () => {
    if (known) return known;
    try {
      return readPlace(readFileSync(file(), 'utf8'));
    } catch {
      return null;
    }
  };

  return {
    last,
    follow(window) {
      const learn = () => {
        if (window.isFullScreen() || window.isMinimized()) return;
        const bounds = window.bounds();
        known = window.isMaximized() ? { ...(last() ?? bounds), isMaximized: true } : bounds;
        clearTimeout(timer);
        timer = setTimeout(save, RESTING_MS).unref();
      };
      // Who maximizes it at once gets this place back.
      window.on('show', learn);
      window.on('resize', learn);
      window.on('move', learn);
    },
    saved() {
      if (timer) save();
      return writing;
    },
  };
}
