import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { useComposedRefs, useControllableState } from 'radix-ui/internal';
import {
  type ComponentProps,
  createContext,
  type HTMLAttributes,
  useContext,
  useEffect,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { classNames } from './class-names';
import { Icon, iconSizes } from './icon';
import { focusModal } from './modal-focus';
import { useOverlayFocus } from './use-overlay-focus';
import { runOnceWindowHasFocus } from './window-focus';

const DialogOpen = createContext(false);

/** The root of a dialog. The dialog manages whether it is open, unless the caller sets `open`. */
export function Dialog({
  open,
  defaultOpen = false,
  onOpenChange,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  const [isOpen, setOpen] = useControllableState({
    prop: open,
    defaultProp: defaultOpen,
    onChange: onOpenChange,
  });
  // Whether the content is rendered. This happens in a separate task, so that the click that opens the dialog blocks
  // the page only briefly.
  const [isDrawn, setDrawn] = useState(false);
  useEffect(() => {
    setDrawn(isOpen);
    if (!isOpen || isDrawn) return;
    // If the user presses a key before the dialog is rendered, render it synchronously, so that the dialog receives
    // this key press.
    const renderNow = () => flushSync(() => setDrawn(true));
    window.addEventListener('keydown', renderNow, true);
    return () => window.removeEventListener('keydown', renderNow, true);
  }, [isOpen, isDrawn]);
  const isShown = isOpen && isDrawn;
  return (
    <DialogOpen value={isShown}>
      <Primitive.Root open={isShown} onOpenChange={setOpen} {...props} />
    </DialogOpen>
  );
}

export const DialogTrigger = Primitive.Trigger;
export const DialogClose = Primitive.Close;

export function DialogHeader({ className, ...attributes }: HTMLAttributes<HTMLDivElement>) {
  return (
    <div
      data-slot="dialog-header"
      className={classNames('dialog__header', className)}
      {...attributes}
    />
  );
}

export function DialogFooter({ className, ...attributes }: HTMLAttributes<HTMLDivElement>) {
  return (
    <div
      data-slot="dialog-footer"
      className={classNames('dialog__footer', className)}
      {...attributes}
    />
  );
}

export function DialogTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return (
    <Primitive.Title
      data-slot="dialog-title"
      className={classNames('dialog__title', className)}
      {...props}
    />
  );
}

export function DialogDescription({
  className,
  ...props
}: ComponentProps<typeof Primitive.Description>) {
  return (
    <Primitive.Description
      data-slot="dialog-description"
      className={classNames('dialog__description', className)}
      {...props}
    />
  );
}

export type DialogContentProps = ComponentProps<typeof Primitive.Content> & {
  showCloseButton?: boolean;
};

export function DialogContent({
  className,
  children,
  ref,
  showCloseButton = true,
  onOpenAutoFocus,
  onCloseAutoFocus,
  onPointerDownOutside,
  ...props
}: DialogContentProps) {
  const open = useContext(DialogOpen);
  const { setSurface, wasOnTop } = useOverlayFocus(open, { onReturn: onCloseAutoFocus });
  return (
    <Primitive.Portal data-slot="dialog-portal">
      {/* Replaces the primitive's overlay, which adds a style sheet that prevents the page from scrolling. Here the
          page never scrolls. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the handler only keeps the focus in the dialog */}
      <div
        data-slot="dialog-overlay"
        data-state={open ? 'open' : 'closed'}
        className="dialog__overlay"
        inert={!open}
        // Keeps the focus in the dialog when the user clicks outside it.
        onMouseDown={(event) => event.preventDefault()}
      />
      <Primitive.Content
        ref={useComposedRefs(setSurface, ref)}
        data-slot="dialog-content"
        className={classNames('dialog', className)}
        inert={!open}
        onOpenAutoFocus={(event) => {
          if (!document.hasFocus()) {
            event.preventDefault();
            const dialog = event.currentTarget;
            if (dialog instanceof HTMLElement) runOnceWindowHasFocus(() => focusModal(dialog));
          }
          onOpenAutoFocus?.(event);
        }}
        // `useOverlayFocus` has already returned the focus to the previous element, so the library must not move it
        // again.
        onCloseAutoFocus={(event) => event.preventDefault()}
        onPointerDownOutside={(event) => {
          if (!wasOnTop()) event.preventDefault();
          onPointerDownOutside?.(event);
        }}
        {...props}
      >
        {children}
        {showCloseButton && (
          <Primitive.Close
            data-slot="dialog-close"
            data-variant="ghost"
            data-size="icon-sm"
            className="button modal-close"
          >
            <Icon icon={X} size={iconSizes.sm} />
            <span className="visually-hidden">Close</span>
          </Primitive.Close>
        )}
      </Primitive.Content>
    </Primitive.Portal>
  );
}
