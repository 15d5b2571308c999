import { Popover } from 'radix-ui';
import { type CSSProperties, type ReactNode, useEffect, useState } from 'react';
import { classNames } from './class-names';
import { handleMenuNavigation, handleMenuTyping } from './menu-focus';
import { parsePlacement } from './placement';
import { useCloseOnOutsideClick } from './use-close-on-outside-click';
import { useLatestCallback } from './use-latest-callback';
import { useOverlayFocus } from './use-overlay-focus';

export type PickerPanelProps = {
  open: boolean;
  /** Called on Escape, and on a click or focus change outside the panel and its anchor. */
  onClose: () => void;
  /** The element next to which the panel opens. Clicking it opens and closes the panel. */
  referenceElement: HTMLElement | null;
  /** The side and alignment, such as "bottom-start", "top-end" or "left". */
  placement?: string;
  sideOffset?: number;
  minWidth?: number | string;
  /** If the panel opens from a modal, this must be higher than the modal's `z-index`. */
  zIndex?: CSSProperties['zIndex'];
  className?: string;
  /** Should be "dialog" if the panel contains a search field or a form. */
  role?: string;
  id?: string;
  ariaLabel?: string;
  autoFocusOnOpen?: boolean;
  children?: ReactNode;
};

/** Calls `onLeave` when the element has been visible and then disappears from view. */
function watchForLeavingView(element: Element, onLeave: () => void): () => void {
  if (typeof IntersectionObserver === 'undefined') return () => {};
  let wasSeen = false;
  const observer = new IntersectionObserver(([entry]) => {
    if (entry?.isIntersecting) wasSeen = true;
    else if (wasSeen) onLeave();
  });
  observer.observe(element);
  return () => observer.disconnect();
}

/** A panel next to an element, such as a list of options. It closes when this element is no longer visible. */
export function PickerPanel({ open, onClose, referenceElement, ...panel }: PickerPanelProps) {
  const close = useLatestCallback(onClose);
  /** Whether the panel has ever been opened. Until then, nothing is rendered, because most panels are never opened. */
  const [isNeeded, setNeeded] = useState(open);
  if (open && !isNeeded) setNeeded(true);
  useEffect(() => {
    if (!open || !referenceElement) return;
    return watchForLeavingView(referenceElement, close);
  }, [open, referenceElement, close]);

  if (!referenceElement || !isNeeded) return null;
  return (
    <Popover.Root open={open} onOpenChange={(isOpen) => isOpen || onClose()}>
      <Popover.Anchor virtualRef={{ current: referenceElement }} />
      <Panel open={open} onClose={onClose} referenceElement={referenceElement} {...panel} />
    </Popover.Root>
  );
}

function Panel({
  open,
  onClose,
  referenceElement,
  placement = 'bottom-start',
  sideOffset = 6,
  minWidth,
  zIndex,
  className,
  role = 'menu',
  id,
  ariaLabel,
  autoFocusOnOpen = false,
  children,
}: Omit<PickerPanelProps, 'referenceElement'> & { referenceElement: HTMLElement }) {
  const { surface, setSurface } = useOverlayFocus(open, { anchor: referenceElement });
  useCloseOnOutsideClick(surface, open, onClose, referenceElement);

  // Lets the up and down keys move the focus from the anchor into the panel, because the anchor keeps the focus when
  // the panel opens.
  useEffect(() => {
    if (!open || !surface) return;
    const enter = (event: KeyboardEvent) => {
      if (event.key === 'ArrowDown' || event.key === 'ArrowUp')
        handleMenuNavigation(surface, event);
    };
    referenceElement.addEventListener('keydown', enter);
    return () => referenceElement.removeEventListener('keydown', enter);
  }, [open, surface, referenceElement]);

  return (
    <Popover.Portal>
      <Popover.Content
        ref={setSurface}
        {...parsePlacement(placement)}
        sideOffset={sideOffset}
        collisionPadding={8}
        role={role}
        id={id}
        aria-label={ariaLabel}
        className={classNames('u-picker-panel', className)}
        style={{ minWidth, zIndex }}
        inert={!open}
        onOpenAutoFocus={(event) => {
          if (!autoFocusOnOpen || !document.hasFocus()) event.preventDefault();
        }}
        onInteractOutside={(event) => {
          if (event.target instanceof Node && referenceElement.contains(event.target)) {
            event.preventDefault();
          }
        }}
        // `useOverlayFocus` has already returned the focus to the previous element, so the library must not move it
        // again.
        onCloseAutoFocus={(event) => event.preventDefault()}
        onKeyDown={(event) => {
          const { currentTarget: panel, nativeEvent } = event;
          // Ignore events from nested popovers. React passes them on to this panel, although their elements are outside
          // it.
          if (!panel.contains(document.activeElement)) return;
          handleMenuNavigation(panel, nativeEvent);
          handleMenuTyping(panel, nativeEvent);
        }}
      >
        {children}
      </Popover.Content>
    </Popover.Portal>
  );
}
