import { DismissableLayer } from 'radix-ui/internal';
import { useEffect, useRef } from 'react';
import { useLatestCallback } from './use-latest-callback';

const openMenus = '[role="menu"][data-state="open"], [role="listbox"][data-state="open"]';

/**
 * Closes a modal on Escape, unless a menu or dialog is open above it. Elements inside the modal receive the key first,
 * and can prevent this by canceling the event.
 */
export function ModalLayer({ onEscape }: { onEscape?: () => void }) {
  const layer = useRef<HTMLDivElement>(null);
  const escapeForModal = useRef<KeyboardEvent>(null);
  const close = useLatestCallback(() => onEscape?.());

  useEffect(() => {
    /** Returns whether a menu is open above the modal. Such a menu comes after the modal in the document. */
    const isMenuOpenAbove = () =>
      [...document.querySelectorAll(openMenus)].some(
        (menu) =>
          layer.current &&
          layer.current.compareDocumentPosition(menu) & Node.DOCUMENT_POSITION_FOLLOWING,
      );
    const onKeyDown = (event: KeyboardEvent) => {
      if (event !== escapeForModal.current || event.defaultPrevented || isMenuOpenAbove()) return;
      close();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [close]);

  return (
    <DismissableLayer.Root
      ref={layer}
      hidden
      onEscapeKeyDown={(event) => {
        // This listener runs before those of the elements in the modal, so it only stores the event. `onKeyDown`
        // handles it later, unless an element has used it.
        escapeForModal.current = event;
      }}
    />
  );
}
