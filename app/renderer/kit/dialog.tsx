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
import { enterModal } from './modal-focus';
import { useSurface } from './use-surface';
import { onceWindowHasFocus } from './window-focus';

const DialogOpen = createContext(false);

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
  // Drawn in a task of its own: the press that opens it is work enough for one.
  const [isDrawn, setDrawn] = useState(false);
  useEffect(() => {
    setDrawn(isOpen);
    if (!isOpen || isDrawn) return;
    // Whoever types at once means the dialog, also on a busy computer.
    const drawNow = () => flushSync(() => setDrawn(true));
    window.addEventListener('keydown', drawNow, true);
    return () => window.removeEventListener('keydown', drawNow, true);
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
  const { setSurface, wasOnTop } = useSurface(open, { onReturn: onCloseAutoFocus });
  return (
    <Primitive.Portal data-slot="dialog-portal">
      {/* The primitive's own adds a stylesheet that keeps the page from scrolling, which it never does. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press on it only leaves the focus where it is */}
      <div
        data-slot="dialog-overlay"
        data-state={open ? 'open' : 'closed'}
        className="dialog__overlay"
        inert={!open}
        // The focus stays in the dialog.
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
            if (dialog instanceof HTMLElement) onceWindowHasFocus(() => enterModal(dialog));
          }
          onOpenAutoFocus?.(event);
        }}
        // The focus has returned by now.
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
