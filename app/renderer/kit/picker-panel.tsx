import { Popover } from 'radix-ui';
import { type CSSProperties, type ReactNode, useEffect, useState } from 'react';
import { classNames } from './class-names';
import { moveInMenu, typeInMenu } from './menu-focus';
import { parsePlacement } from './placement';
import { useClosingPress } from './use-closing-press';
import { useLatest } from './use-latest';
import { useSurface } from './use-surface';

export type PickerPanelProps = {
  open: boolean;
  /** Escape, or a press or focus outside the panel and its anchor. */
  onClose: () => void;
  /** The anchor. Its own control opens and closes the panel. */
  referenceElement: HTMLElement | null;
  /** A side and an alignment: "bottom-start", "top-end", "left". */
  placement?: string;
  sideOffset?: number;
  minWidth?: number | string;
  /** Above a modal, one more than the modal layer. */
  zIndex?: CSSProperties['zIndex'];
  className?: string;
  /** "dialog" where the panel holds a search field or a form. */
  role?: string;
  id?: string;
  ariaLabel?: string;
  autoFocusOnOpen?: boolean;
  children?: ReactNode;
};

/** Calls back when an element that was in sight no longer is. */
function watchLeavingSight(element: Element, onLeave: () => void): () => void {
  if (typeof IntersectionObserver === 'undefined') return () => {};
  let wasSeen = false;
  const observer = new IntersectionObserver(([entry]) => {
    if (entry?.isIntersecting) wasSeen = true;
    else if (wasSeen) onLeave();
  });
  observer.observe(element);
  return () => observer.disconnect();
}

export function PickerPanel({ open, onClose, referenceElement, ...panel }: PickerPanelProps) {
  const latestOnClose = useLatest(onClose);
  /** Most panels of a page are never opened: until then they need no parts. */
  const [isNeeded, setNeeded] = useState(open);
  if (open && !isNeeded) setNeeded(true);
  useEffect(
    () =>
      open && referenceElement
        ? watchLeavingSight(referenceElement, () => latestOnClose()())
        : undefined,
    [open, referenceElement, latestOnClose],
  );

  if (!referenceElement || !isNeeded) return null;
  return (
    <Popover.Root open={open} onOpenChange={(next) => next || onClose()}>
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
  const { surface, setSurface } = useSurface(open, { anchor: referenceElement });
  useClosingPress(surface, open, onClose, referenceElement);

  // The focus stays on the anchor while the panel opens; the arrow keys lead from there into it.
  useEffect(() => {
    if (!open || !surface) return;
    const enter = (event: KeyboardEvent) => {
      if (event.key === 'ArrowDown' || event.key === 'ArrowUp') moveInMenu(surface, event);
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
        // The focus has returned by now.
        onCloseAutoFocus={(event) => event.preventDefault()}
        onKeyDown={(event) => {
          // Keys of a further panel that was opened from this one are not for this one.
          const { currentTarget: panel, nativeEvent } = event;
          if (!panel.contains(document.activeElement)) return;
          moveInMenu(panel, nativeEvent);
          typeInMenu(panel, nativeEvent);
        }}
      >
        {children}
      </Popover.Content>
    </Popover.Portal>
  );
}
