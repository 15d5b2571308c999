import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { promptEdits } from './prompt-edits';

/** What is being made of an earlier prompt; closed, it gives the focus back to what opens it. */
export function usePromptEdit(place: string) {
  const { subscribe, textAt, isLeaving, keep, send } = promptEdits;
  const text = useSyncExternalStore(subscribe, () => textAt(place));
  const isSending = useSyncExternalStore(subscribe, () => isLeaving(place));
  const [isOpenedHere, setOpenedHere] = useState(false);
  const isOpen = text !== null;
  const wasOpen = useRef(isOpen);
  const openButton = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // Somebody may be writing elsewhere by then.
    const isFree = document.activeElement === document.body;
    if (wasOpen.current && !isOpen && isFree) openButton.current?.focus();
    wasOpen.current = isOpen;
  }, [isOpen]);
  return {
    text,
    isSending,
    takesFocus: isOpenedHere,
    openButton,
    open(content: string) {
      setOpenedHere(true);
      keep(place, content);
    },
    change: (next: string) => keep(place, next),
    close: () => keep(place, null),
    send: (resubmit: (text: string) => Promise<void>) => send(place, text ?? '', resubmit),
  };
}
