/*
 * Connects a component to the edit stored in `promptEdits` under its key. The text and the sending
 * state live in that store, so they outlast the component, while the focus handling is local to
 * it.
 */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { promptEdits } from './prompt-edits';

/** Manages the edit of an earlier prompt. When the edit is closed, the focus returns to the button that opens it. */
export function useSentPromptEditor(promptKey: string) {
  const { subscribe, textAt, isLeaving, keep, send } = promptEdits;
  const text = useSyncExternalStore(subscribe, () => textAt(promptKey));
  const isSending = useSyncExternalStore(subscribe, () => isLeaving(promptKey));
  // Starts as false when the component is created again, so an edit that was restored from the
  // store doesn't take the focus.
  const [isOpenedHere, setOpenedHere] = useState(false);
  const isOpen = text !== null;
  const wasOpen = useRef(isOpen);
  const openButton = useRef<HTMLButtonElement>(null);
  // Acts only on the change from open to closed, and only if nothing else has the focus, so that
  // it isn't taken from an element the user has moved to.
  useEffect(() => {
    const isFocusLost = document.activeElement === document.body;
    if (wasOpen.current && !isOpen && isFocusLost) openButton.current?.focus();
    wasOpen.current = isOpen;
  }, [isOpen]);
  return {
    text,
    isSending,
    takesFocus: isOpenedHere,
    openButton,
    open(content: string) {
      setOpenedHere(true);
      keep(promptKey, content);
    },
    change: (newText: string) => keep(promptKey, newText),
    close: () => keep(promptKey, null),
    send: (resubmit: (text: string) => Promise<void>) => send(promptKey, text ?? '', resubmit),
  };
}
