/** Calls a function at once if the window has the focus, or else when the user returns to the window. */
export function runOnceWindowHasFocus(callback: () => void): void {
  if (document.hasFocus()) callback();
  else window.addEventListener('focus', callback, { once: true });
}

let isUsed = false;
for (const type of ['keydown', 'pointerdown']) {
  const use = () => {
    isUsed = true;
  };
  document.addEventListener(type, use, { capture: true, once: true });
}

/** Returns whether the user has pressed a key or clicked in this window since it opened. */
export const hasUserInteracted = (): boolean => isUsed;
