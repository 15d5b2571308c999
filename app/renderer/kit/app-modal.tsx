import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { classNames } from './class-names';
import { useMotionPresence } from './motion-presence';

export type AppModalProps = {
  open: boolean;
  children?: ReactNode;
  labelledBy?: string;
  describedBy?: string;
  size?: 'sm' | 'md' | 'lg';
  className?: string;
  /** The user wants to leave; without it neither Escape nor the backdrop dismisses. */
  onClose?: () => void;
  closeOnOverlayClick?: boolean;
};

const openMenu = '[role="menu"][data-state="open"], [role="listbox"][data-state="open"]';

/** Counts the modals on the page: while there are any, the window's bars don't drag it. */
function markModalOpen(): () => void {
  const { body } = document;
  const count = (absent: number) => Number(body.dataset.modalCount ?? absent);
  body.dataset.modalCount = String(count(0) + 1);
  body.classList.add('has-modal-open');
  return () => {
    const left = count(1) - 1;
    if (left > 0) {
      body.dataset.modalCount = String(left);
      return;
    }
    delete body.dataset.modalCount;
    body.classList.remove('has-modal-open');
  };
}

/**
 * A modal over the whole window. It leaves the focus alone: who opens it moves the focus in and
 * gives it back.
 */
export function AppModal({
  open,
  children,
  labelledBy,
  describedBy,
  size = 'md',
  className,
  onClose,
  closeOnOverlayClick = false,
}: AppModalProps) {
  const { ref, present, state } = useMotionPresence(open);
  const close = useRef(onClose);

  useLayoutEffect(() => {
    close.current = onClose;
  });

  useEffect(() => {
    if (!open) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      if (document.querySelector(openMenu)) return;
      close.current?.();
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [open]);

  useLayoutEffect(() => (present ? markModalOpen() : undefined), [present]);

  if (!present) return null;
  const closing = state === 'closed';
  return createPortal(
    <div
      ref={ref}
      className="app-modal__overlay"
      data-state={state}
      inert={closing}
      aria-hidden={closing || undefined}
      onMouseDown={(event) => {
        if (closeOnOverlayClick && event.target === event.currentTarget) onClose?.();
      }}
    >
      <div
        role="dialog"
        aria-modal="true"
        aria-labelledby={labelledBy}
        aria-describedby={describedBy}
        className={classNames('app-modal', `app-modal--${size}`, className)}
      >
        {children}
      </div>
    </div>,
    document.body,
  );
}
