/**
 * Adds a listener that runs after the document's own listeners, so that it can ignore events that they have
 * already handled. To remain the last one, it is removed and added again each time such an event occurs.
 */
export function addListenerAfterOthers<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
): void {
  window.addEventListener(
    name,
    () => {
      window.removeEventListener(name, listener);
      window.addEventListener(name, listener);
    },
    true,
  );
}
