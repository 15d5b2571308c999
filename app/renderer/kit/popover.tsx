import { Popover as Primitive } from 'radix-ui';
import { useComposedRefs, useControllableState } from 'radix-ui/internal';
import { type ComponentProps, createContext, useContext } from 'react';
import { classNames } from './class-names';
import { useOverlayFocus } from './use-overlay-focus';

const PopoverOpen = createContext(false);

/** The root of a popover. The popover manages whether it is open, unless the caller sets `open`. */
export function Popover({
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
  return (
    <PopoverOpen value={isOpen}>
      <Primitive.Root open={isOpen} onOpenChange={setOpen} {...props} />
    </PopoverOpen>
  );
}

export const PopoverTrigger = Primitive.Trigger;
/** The element next to which the popover opens, if that isn't its trigger. */
export const PopoverAnchor = Primitive.Anchor;
export const PopoverClose = Primitive.Close;

export function PopoverArrow({ className, ...props }: ComponentProps<typeof Primitive.Arrow>) {
  return (
    <Primitive.Arrow asChild {...props}>
      <span className={classNames('popover__arrow', className)} />
    </Primitive.Arrow>
  );
}

/** The panel that appears when a popover opens. */
export function PopoverContent({
  className,
  ref,
  sideOffset = 6,
  onCloseAutoFocus,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  const open = useContext(PopoverOpen);
  const { setSurface } = useOverlayFocus(open, { hasTrigger: true, onReturn: onCloseAutoFocus });
  return (
    <Primitive.Portal>
      <Primitive.Content
        ref={useComposedRefs(setSurface, ref)}
        data-slot="popover-content"
        sideOffset={sideOffset}
        collisionPadding={8}
        className={classNames('popover', className)}
        inert={!open}
        // `useOverlayFocus` has already returned the focus to the previous element, so the library must not move it
        // again.
        onCloseAutoFocus={(event) => event.preventDefault()}
        {...props}
      />
    </Primitive.Portal>
  );
}
