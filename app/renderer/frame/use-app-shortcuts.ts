import { useEffect, useEffectEvent } from 'react';

/** What the App does with a key that is pressed with Command or Control. */
export type AppShortcuts = Partial<Record<string, () => void>>;

interface ShortcutOptions {
  /** An editor may take the key for its own: bold text, say. */
  yieldsToEditor?: boolean;
  isPaused?(): boolean;
}

export function useAppShortcuts(
  shortcuts: AppShortcuts,
  { yieldsToEditor = false, isPaused }: ShortcutOptions = {},
): void {
  const answer = useEffectEvent((event: KeyboardEvent) => {
    if (!event.metaKey && !event.ctrlKey) return;
    if (isPaused?.() || (yieldsToEditor && event.defaultPrevented)) return;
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
