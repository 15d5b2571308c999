import { Slot } from 'radix-ui';
import { useComposedRefs } from 'radix-ui/internal';
import { type ButtonHTMLAttributes, type MouseEvent, type Ref, useId, useRef } from 'react';
import { classNames } from './class-names';
import { DisabledReasonTooltip } from './control-hint';
import { hasKeyboardFocus, replaceDisabledWithAriaDisabled } from './focusable-disabled-attributes';

export type ButtonVariant = 'default' | 'secondary' | 'outline' | 'ghost' | 'link' | 'danger';
export type ButtonSize = 'xs' | 'sm' | 'default' | 'lg' | 'icon-xs' | 'icon-sm' | 'icon';

export type ButtonProps = ButtonHTMLAttributes<HTMLButtonElement> & {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** The reason why the button is disabled, shown on hover and on keyboard focus. */
  disabledReason?: string;
  /** Whether to apply the button's style to its child, such as a link, instead of rendering a button. */
  asChild?: boolean;
  ref?: Ref<HTMLButtonElement>;
};

function blockClick(event: MouseEvent) {
  event.preventDefault();
  event.stopPropagation();
}

/**
 * A button. If it becomes disabled while it has the focus, it keeps the focus. If it has a `disabledReason`, it can
 * receive the focus even while it is disabled.
 */
export function Button({
  variant = 'default',
  size = 'default',
  type = 'button',
  className,
  disabledReason,
  asChild = false,
  ref,
  ...attributes
}: ButtonProps) {
  const control = useRef<HTMLButtonElement>(null);
  const composedRef = useComposedRefs(control, ref);
  const reasonId = useId();
  const look = {
    'data-slot': 'button',
    'data-variant': variant,
    'data-size': size,
    className: classNames('button', className),
  };
  if (asChild) return <Slot.Root ref={ref} {...look} {...attributes} />;
  const reason = attributes.disabled ? disabledReason : undefined;
  const staysFocusable = attributes.disabled && (reason || hasKeyboardFocus(control));
  return (
    <>
      <button
        ref={composedRef}
        type={type}
        {...look}
        {...(staysFocusable
          ? { ...replaceDisabledWithAriaDisabled(attributes), onClick: blockClick }
          : attributes)}
        aria-describedby={reason ? reasonId : attributes['aria-describedby']}
      />
      {reason && <DisabledReasonTooltip id={reasonId} reason={reason} control={control} />}
    </>
  );
}
