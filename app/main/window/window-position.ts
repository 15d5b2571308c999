import { readFileSync } from 'node:fs';
import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { writePrivateFileAtomically } from '../../../base/node/private-file';
import type { Rectangle, ShellWindow } from '../../shell';

const SAVE_DELAY_MS = 500;

/** The position and size of the window. A maximized window is stored with its previous position and size. */
interface LastPlace extends Rectangle {
  isMaximized?: boolean;
}

/** Reads a stored position. Doesn't use a schema library, because the window opens before any library is loaded. */
function readPlace(text: string): LastPlace | null {
  const { x, y, width, height, isMaximized } = getRecordOrEmptyObject(
    JSON.parse(text),
  ) as Partial<LastPlace>;
  const isWhole = [x, y, width, height].every(Number.isSafeInteger);
  const bounds = { x, y, width, height } as Rectangle;
  if (!isWhole || bounds.width <= 0 || bounds.height <= 0) return null;
  return isMaximized === true ? { ...bounds, isMaximized } : bounds;
}

export interface WindowPositionStore {
  /** Returns the last position and size of the window, or null if they were never stored or can't be read. */
  last(): LastPlace | null;
  follow(window: ShellWindow): void;
  /** Writes the window's latest position and size, and waits until they are on disk. */
  saved(): Promise<void>;
}

/** Stores the position and size of the window, so that the next start opens it in the same place. */
export function createWindowPositionStore(getFilePath: () => string): WindowPositionStore {
  let lastPlace: LastPlace | null = null;
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();

  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const text = JSON.stringify(lastPlace);
    writing = writing
      .then(() => writePrivateFileAtomically(getFilePath(), text))
      .catch((error) => console.warn('[window] Could not save the position of the window:', error));
  };

  const last = () => {
    if (lastPlace) return lastPlace;
    try {
      return readPlace(readFileSync(getFilePath(), 'utf8'));
    } catch {
      return null;
    }
  };

  return {
    last,
    follow(window) {
      const rememberPlace = () => {
        if (window.isFullScreen() || window.isMinimized()) return;
        const bounds = window.bounds();
        lastPlace = window.isMaximized() ? { ...(last() ?? bounds), isMaximized: true } : bounds;
        clearTimeout(timer);
        timer = setTimeout(save, SAVE_DELAY_MS).unref();
      };
      // Stores the position as soon as the window is shown, because the user may maximize it immediately, and later
      // return to this position.
      window.on('show', rememberPlace);
      window.on('resize', rememberPlace);
      window.on('move', rememberPlace);
    },
    saved() {
      if (timer) save();
      return writing;
    },
  };
}
