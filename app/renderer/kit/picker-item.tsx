import type { ButtonHTMLAttributes, ReactNode } from 'react';
import { classNames } from './class-names';
import { DisabledControlHint } from './disabled-control-hint';

export type PickerItemProps = ButtonHTMLAttributes<HTMLButtonElement> & {
  danger?: boolean;
  selected?: boolean;
  icon?: ReactNode;
  trailingContent?: ReactNode;
  /**
   * Why the item is disabled. Must be undefined while the item is enabled, because the reason would be shown even then.
   */
  disabledReason?: string;
};

export function PickerItem({
  danger = false,
  selected = false,
  icon,
  trailingContent,
  disabledReason,
  className,
  children,
  type = 'button',
  role = 'menuitem',
  onMouseDown,
  ...attributes
}: PickerItemProps) {
  const item = (
    <button
      type={type}
      role={role}
      className={classNames(
        'u-picker-item',
        danger && 'u-picker-item--danger',
        selected && 'is-selected',
        className,
      )}
      onMouseDown={(event) => {
        onMouseDown?.(event);
        // Prevents a click from moving the focus, which may be in a search field above the items.
        if (!event.defaultPrevented && event.button === 0) event.preventDefault();
      }}
      {...attributes}
    >
      {icon}
      {children}
    </button>
  );
  const explained = disabledReason ? (
    <DisabledControlHint reason={disabledReason} className="disabled-control-hint--full">
      {item}
    </DisabledControlHint>
  ) : (
    item
  );
  if (!trailingContent) return explained;
  return (
    <div role="presentation" className="u-picker-row">
      {explained}
      {trailingContent}
    </div>
  );
}
