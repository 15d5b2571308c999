/**
 * Adds a listener that runs after the document's own listeners, so that it can skip events that they have already
 * handled. It is added again at the start of each event, because listeners run in the order in which they were added.
 */
export function addWindowListenerThatRunsLast<Name extends keyof WindowEventMap>(
  eventName: Name,
  listener: (event: WindowEventMap[Name]) => void,
): void {
  window.addEventListener(
    eventName,
    () => {
      window.removeEventListener(eventName, listener);
      window.addEventListener(eventName, listener);
    },
    true,
  );
}
