import { Popover } from 'radix-ui';
import {
  type CSSProperties,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  useEffect,
  useRef,
} from 'react';
import { classNames } from './class-names';
import { moveInMenu } from './menu-focus';
import { parsePlacement } from './placement';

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

export function PickerPanel({ open, referenceElement, ...panel }: PickerPanelProps) {
  if (!referenceElement) return null;
  return (
    <Popover.Root open={open} onOpenChange={(next) => next || panel.onClose()}>
      <Popover.Anchor virtualRef={{ current: referenceElement }} />
      <Panel referenceElement={referenceElement} {...panel} />
    </Popover.Root>
  );
}

function Panel({
  referenceElement,
  placement = 'bottom-start',
  sideOffset = 6,
  minWidth,
  zIndex = 'var(--z-popover)',
  className,
  role = 'menu',
  id,
  ariaLabel,
  autoFocusOnOpen = false,
  children,
}: Omit<PickerPanelProps, 'open' | 'onClose' | 'referenceElement'> & {
  referenceElement: HTMLElement;
}) {
  const content = useRef<HTMLDivElement>(null);
  const cameFrom = useRef<Element | null>(null);
  const leftForOutside = useRef(false);

  // The focus stays on the anchor while the panel opens; the arrow keys lead from there into it.
  useEffect(() => {
    const enter = (event: KeyboardEvent) => {
      if (event.defaultPrevented || !content.current) return;
      if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
      if (moveInMenu(content.current, event.key)) event.preventDefault();
    };
    referenceElement.addEventListener('keydown', enter);
    return () => referenceElement.removeEventListener('keydown', enter);
  }, [referenceElement]);

  return (
    <Popover.Portal>
      <Popover.Content
        ref={content}
        {...parsePlacement(placement)}
        sideOffset={sideOffset}
        collisionPadding={8}
        role={role}
        id={id}
        aria-label={ariaLabel}
        className={classNames('u-picker-panel', className)}
        style={{ minWidth, zIndex }}
        onOpenAutoFocus={(event) => {
          cameFrom.current = document.activeElement;
          leftForOutside.current = false;
          if (!autoFocusOnOpen || !document.hasFocus()) event.preventDefault();
        }}
        onInteractOutside={(event) => {
          if (event.target instanceof Node && referenceElement.contains(event.target)) {
            event.preventDefault();
          } else {
            leftForOutside.current = true;
          }
        }}
        onCloseAutoFocus={(event) => {
          event.preventDefault();
          // Only what had the focus in the panel gives it back; elsewhere the user has moved on.
          const lost = document.activeElement === document.body && !leftForOutside.current;
          if (!lost || !document.hasFocus()) return;
          const target = cameFrom.current === document.body ? referenceElement : cameFrom.current;
          if (target instanceof HTMLElement) target.focus();
        }}
        onKeyDown={(event: ReactKeyboardEvent<HTMLDivElement>) => {
          if (event.defaultPrevented) return;
          if (moveInMenu(event.currentTarget, event.key)) event.preventDefault();
        }}
      >
        {children}
      </Popover.Content>
    </Popover.Portal>
  );
}
