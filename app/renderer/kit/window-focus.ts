/** Acts as soon as the window has the focus: one in the background must not pull it to itself. */
export function onceWindowHasFocus(act: () => void): void {
  if (document.hasFocus()) act();
  else window.addEventListener('focus', act, { once: true });
}
