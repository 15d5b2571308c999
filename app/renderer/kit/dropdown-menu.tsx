import { DropdownMenu as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';
import { DisabledControlHint } from './disabled-control-hint';

export function DropdownMenu(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="dropdown-menu" {...props} />;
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

export function DropdownMenuContent({
  className,
  sideOffset = 4,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="dropdown-menu-content"
        sideOffset={sideOffset}
        collisionPadding={8}
        className={classNames('u-picker-panel dropdown-menu', className)}
        {...props}
      />
    </Primitive.Portal>
  );
}

export type DropdownMenuItemProps = ComponentProps<typeof Primitive.Item> & {
  inset?: boolean;
  variant?: 'default' | 'destructive';
  /** Shown only while the item is disabled. */
  disabledReason?: string;
};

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
