/**
 * Hears an event after the document's own listeners have, so that what they handled is left alone:
 * each time, on the event's way down, the listener moves to the end of the line.
 */
export function listenLast<Name extends keyof WindowEventMap>(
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
