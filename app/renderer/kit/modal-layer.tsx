import { DismissableLayer } from 'radix-ui/internal';
import { useEffect, useRef } from 'react';
import { useLatest } from './use-latest';

const openMenus = '[role="menu"][data-state="open"], [role="listbox"][data-state="open"]';

/**
 * Stands for an open modal among the layers of the primitives, so that Escape reaches the topmost
 * alone. What lies in the modal comes first: it may keep the key to itself.
 */
export function ModalLayer({ onEscape }: { onEscape?: () => void }) {
  const layer = useRef<HTMLDivElement>(null);
  const ours = useRef<KeyboardEvent>(null);
  const latest = useLatest(onEscape);

  useEffect(() => {
    /** Menus further up in the document lie beneath. */
    const isMenuOpenAbove = () =>
      [...document.querySelectorAll(openMenus)].some(
        (menu) =>
          layer.current &&
          layer.current.compareDocumentPosition(menu) & Node.DOCUMENT_POSITION_FOLLOWING,
      );
    const onKeyDown = (event: KeyboardEvent) => {
      if (event !== ours.current || event.defaultPrevented || isMenuOpenAbove()) return;
      latest()?.();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [latest]);

  return (
    <DismissableLayer.Root
      ref={layer}
      hidden
      onEscapeKeyDown={(event) => {
        ours.current = event;
      }}
    />
  );
}
