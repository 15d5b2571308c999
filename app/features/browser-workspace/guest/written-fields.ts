declare global {
  // In the world of our own scripts, as all that agents' tools ask of a page.
  var __vostrelHoldsWords: (() => boolean) | undefined;
}

const written = new Set<EventTarget>();

const holdsWords = (field: EventTarget): boolean =>
  field instanceof HTMLElement &&
  field.isConnected &&
  Boolean('value' in field ? field.value : field.textContent);

/** Lets the main process know whether something would be lost that was typed into the page. */
export function provideWrittenFields(): void {
  const note = (event: Event) => {
    const [field] = event.composedPath();
    if (event.isTrusted && field) written.add(field);
  };
  window.addEventListener('input', note, true);
  globalThis.__vostrelHoldsWords = () => [...written].some(holdsWords);
}
