/** Acts as soon as the window has the focus: one in the background must not pull it to itself. */
export function onceWindowHasFocus(act: () => void): void {
  if (document.hasFocus()) act();
  else window.addEventListener('focus', act, { once: true });
}

let isUsed = false;
for (const type of ['keydown', 'pointerdown']) {
  const use = () => {
    isUsed = true;
  };
  document.addEventListener(type, use, { capture: true, once: true });
}

/** False in a window that has just opened: where its user turns to is not known yet. */
export const isWindowUsed = (): boolean => isUsed;
