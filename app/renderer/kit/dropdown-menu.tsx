import { DropdownMenu as Primitive } from 'radix-ui';
import { useComposedRefs, useControllableState } from 'radix-ui/internal';
import { type ComponentProps, createContext, useContext, useMemo } from 'react';
import { classNames } from './class-names';
import { DisabledControlHint } from './disabled-control-hint';
import { handleMenuNavigation } from './menu-focus';
import { useCloseOnOutsideClick } from './use-close-on-outside-click';
import { useOverlayFocus } from './use-overlay-focus';

const Menu = createContext({ open: false, close() {} });

/**
 * A menu that opens from a button. It isn't modal by default, because a modal menu makes the browser recalculate the
 * styles of the whole page twice.
 */
export function DropdownMenu({
  open,
  defaultOpen = false,
  onOpenChange,
  modal = false,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  const [isOpen, setOpen] = useControllableState({
    prop: open,
    defaultProp: defaultOpen,
    onChange: onOpenChange,
  });
  const menu = useMemo(() => ({ open: isOpen, close: () => setOpen(false) }), [isOpen, setOpen]);
  return (
    <Menu value={menu}>
      <Primitive.Root
        data-slot="dropdown-menu"
        open={isOpen}
        onOpenChange={setOpen}
        modal={modal}
        {...props}
      />
    </Menu>
  );
}

export function DropdownMenuTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="dropdown-menu-trigger" {...props} />;
}

export function DropdownMenuSeparator({
  className,
  ...props
}: ComponentProps<typeof Primitive.Separator>) {
  return (
    <Primitive.Separator
      data-slot="dropdown-menu-separator"
      className={classNames('dropdown-menu__separator', className)}
      {...props}
    />
  );
}

/** The items of a menu, in the panel that opens. */
export function DropdownMenuContent({
  className,
  ref,
  sideOffset = 4,
  onCloseAutoFocus,
  onKeyDownCapture,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  const { open, close } = useContext(Menu);
  const { surface, setSurface } = useOverlayFocus(open, {
    hasTrigger: true,
    onReturn: onCloseAutoFocus,
  });
  useCloseOnOutsideClick(surface, open, close);
  return (
    <Primitive.Portal>
      <Primitive.Content
        ref={useComposedRefs(setSurface, ref)}
        data-slot="dropdown-menu-content"
        sideOffset={sideOffset}
        collisionPadding={8}
        className={classNames('u-picker-panel dropdown-menu', className)}
        inert={!open}
        // `useOverlayFocus` has already returned the focus to the previous element, so the library must not move it
        // again.
        onCloseAutoFocus={(event) => event.preventDefault()}
        // Handles the arrow keys before the library does, because the library would skip disabled items.
        onKeyDownCapture={(event) => {
          onKeyDownCapture?.(event);
          handleMenuNavigation(event.currentTarget, event.nativeEvent);
        }}
        {...props}
      />
    </Primitive.Portal>
  );
}

export type DropdownMenuItemProps = ComponentProps<typeof Primitive.Item> & {
  inset?: boolean;
  variant?: 'default' | 'destructive';
  /** Explains why the item is disabled. Ignored while the item is enabled. */
  disabledReason?: string;
};

/** An item of a menu. If it is disabled, it can explain why with `disabledReason`. */
export function DropdownMenuItem({
  className,
  inset,
  variant = 'default',
  disabled,
  disabledReason,
  ...props
}: DropdownMenuItemProps) {
  const item = (
    <Primitive.Item
      data-slot="dropdown-menu-item"
      data-inset={inset}
      data-variant={variant}
      disabled={disabled}
      className={classNames('u-picker-item', className)}
      {...props}
    />
  );
  if (!disabled || !disabledReason) return item;
  return (
    <DisabledControlHint reason={disabledReason} className="disabled-control-hint--full">
      {item}
    </DisabledControlHint>
  );
}
