import { FocusScope } from 'radix-ui/internal';
import { type ReactNode, useEffect, useLayoutEffect } from 'react';
import { createPortal } from 'react-dom';
import { classNames } from './class-names';
import { focusModal } from './modal-focus';
import { ModalLayer } from './modal-layer';
import { useMotionPresence } from './motion-presence';
import { useOverlayFocus } from './use-overlay-focus';
import { runOnceWindowHasFocus } from './window-focus';

export type AppModalProps = {
  open: boolean;
  children?: ReactNode;
  labelledBy?: string;
  describedBy?: string;
  size?: 'sm' | 'md' | 'lg';
  className?: string;
  /** Called when the user presses Escape or clicks outside the modal. Without this function, the modal stays open. */
  onClose?: () => void;
  closeOnOverlayClick?: boolean;
};

/**
 * Counts an open modal until the returned function is called. While any modal is open, the window can't be dragged by
 * its title bars.
 */
function markModalOpen(): () => void {
  const { body } = document;
  const openCount = Number(body.dataset.modalCount ?? 0);
  body.dataset.modalCount = String(openCount + 1);
  body.classList.add('has-modal-open');
  return () => {
    const remainingCount = Number(body.dataset.modalCount ?? 1) - 1;
    if (remainingCount > 0) {
      body.dataset.modalCount = String(remainingCount);
      return;
    }
    delete body.dataset.modalCount;
    body.classList.remove('has-modal-open');
  };
}

const preventAutoFocus = (event: Event) => event.preventDefault();

/** A modal panel in front of the whole window. The keyboard focus can't leave it. */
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
  const { surface, setSurface, wasOnTop } = useOverlayFocus(open);

  useEffect(() => {
    if (open && surface) runOnceWindowHasFocus(() => focusModal(surface));
  }, [open, surface]);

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
        if (event.target !== event.currentTarget) return;
        // Keeps the focus in the panel when the user clicks outside it.
        event.preventDefault();
        if (closeOnOverlayClick && wasOnTop()) onClose?.();
      }}
    >
      {open && <ModalLayer onEscape={onClose} />}
      <FocusScope.Root
        asChild
        loop
        trapped={open}
        onMountAutoFocus={preventAutoFocus}
        onUnmountAutoFocus={preventAutoFocus}
      >
        <div
          ref={setSurface}
          role="dialog"
          aria-modal="true"
          aria-labelledby={labelledBy}
          aria-describedby={describedBy}
          className={classNames('app-modal', `app-modal--${size}`, className)}
        >
          {children}
        </div>
      </FocusScope.Root>
    </div>,
    document.body,
  );
}
