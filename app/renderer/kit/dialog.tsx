import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import type { ComponentProps, HTMLAttributes } from 'react';
import { classNames } from './class-names';
import { Icon, iconSizes } from './icon';

export const Dialog = Primitive.Root;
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

/** A background window must not pull the focus to itself. */
function keepFocusInBackground(event: Event) {
  if (!document.hasFocus()) event.preventDefault();
}

export function DialogContent({
  className,
  children,
  showCloseButton = true,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...props
}: DialogContentProps) {
  return (
    <Primitive.Portal data-slot="dialog-portal">
      <Primitive.Overlay data-slot="dialog-overlay" className="dialog__overlay" />
      <Primitive.Content
        data-slot="dialog-content"
        className={classNames('dialog', className)}
        onOpenAutoFocus={(event) => {
          keepFocusInBackground(event);
          onOpenAutoFocus?.(event);
        }}
        onCloseAutoFocus={(event) => {
          keepFocusInBackground(event);
          onCloseAutoFocus?.(event);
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
