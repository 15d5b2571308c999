import { useEffect, useEffectEvent } from 'react';
import { getShortcutKey } from '../../shared/shortcut-key';

/**
 * Maps keys to actions that run when they are pressed together with Command or Control. Letters are in lower case.
 */
export type AppShortcuts = Partial<Record<string, () => void>>;

interface ShortcutOptions {
  /** Whether to skip the action if a text editor has already handled the key, for example to make text bold. */
  yieldsToEditor?: boolean;
  isPaused?(): boolean;
}

/** Runs an action when the user presses its key together with Command or Control. */
export function useAppShortcuts(
  shortcuts: AppShortcuts,
  { yieldsToEditor = false, isPaused }: ShortcutOptions = {},
): void {
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (!event.metaKey && !event.ctrlKey) return;
    const isUsedByEditor = yieldsToEditor && event.defaultPrevented;
    if (isPaused?.() || isUsedByEditor) return;
    const run = shortcuts[getShortcutKey(event).toLowerCase()];
    if (!run) return;
    event.preventDefault();
    run();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => handleKey(event);
    document.addEventListener('keydown', listen);
    return () => document.removeEventListener('keydown', listen);
  }, []);
}
