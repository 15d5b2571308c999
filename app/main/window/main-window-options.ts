/*
 * Chooses the main window's initial options from one of two sources. A window requested for UX
 * review takes precedence and ignores the saved position; otherwise the last position applies,
 * with its size raised to the minimum.
 */
import type { Environment } from '../../../base/common/setting-names';
import type { WindowOptions } from '../../shell';
import { getWindowOptionsForUxReview } from '../development/switches';
import type { WindowPositionStore } from './window-position';
import { APP_DEFAULT_HEIGHT, APP_MIN_HEIGHT, APP_MIN_WIDTH } from './window-size';

/** Returns the position, size and appearance of the main window, which opens before its page is loaded. */
export function getMainWindowOptions(
  positionStore: WindowPositionStore,
  env: Environment,
): WindowOptions {
  const options = {
    title: 'Vostrel',
    minimumWidth: APP_MIN_WIDTH,
    minimumHeight: APP_MIN_HEIGHT,
  };
  const reviewWindow = getWindowOptionsForUxReview(env);
  if (reviewWindow) {
    const { width, height, background } = reviewWindow;
    return {
      ...options,
      width,
      height,
      place: null,
      ...(process.platform === 'darwin' && { background }),
    };
  }
  // Without a saved position, the width becomes `APP_MIN_WIDTH`, because 0 is raised to it, and
  // the height starts from `APP_DEFAULT_HEIGHT`.
  const lastPosition = positionStore.last();
  return {
    ...options,
    width: Math.max(lastPosition?.width ?? 0, APP_MIN_WIDTH),
    height: Math.max(lastPosition?.height ?? APP_DEFAULT_HEIGHT, APP_MIN_HEIGHT),
    place: lastPosition,
  };
}
