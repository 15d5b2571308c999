import { useEffect, useEffectEvent } from 'react';

/** What the App does with a key that is pressed with Command or Control. */
export type AppShortcuts = Partial<Record<string, () => void>>;

export function useAppShortcuts(shortcuts: AppShortcuts): void {
  const answer = useEffectEvent((event: KeyboardEvent) => {
    // An editor may take it for its own: bold text, say.
    if (event.defaultPrevented || (!event.metaKey && !event.ctrlKey)) return;
    const run = shortcuts[event.key.toLowerCase()];
    if (!run) return;
    event.preventDefault();
    run();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => answer(event);
    document.addEventListener('keydown', listen);
    return () => document.removeEventListener('keydown', listen);
  }, []);
}
