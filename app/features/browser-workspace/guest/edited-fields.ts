declare global {
  // Returns whether the page contains unsaved input from the user. Called by the main process.
  var __vostrelHoldsWords: (() => boolean) | undefined;
}

const editedFields = new Set<EventTarget>();

const hasText = (field: EventTarget): boolean =>
  field instanceof HTMLElement &&
  field.isConnected &&
  Boolean('value' in field ? field.value : field.textContent);

/** Defines the function with which the main process checks whether the page contains unsaved input from the user. */
export function startTrackingUnsavedPageInput(): void {
  const rememberField = (event: Event) => {
    const [field] = event.composedPath();
    if (event.isTrusted && field) editedFields.add(field);
  };
  window.addEventListener('input', rememberField, true);
  globalThis.__vostrelHoldsWords = () => [...editedFields].some(hasText);
}
