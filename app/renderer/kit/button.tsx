import { Slot } from 'radix-ui';
import { useComposedRefs } from 'radix-ui/internal';
import { type ButtonHTMLAttributes, type MouseEvent, type Ref, useId, useRef } from 'react';
import { classNames } from './class-names';
import { ControlHint } from './control-hint';

export type ButtonVariant = 'default' | 'secondary' | 'outline' | 'ghost' | 'link' | 'danger';
export type ButtonSize = 'xs' | 'sm' | 'default' | 'lg' | 'icon-xs' | 'icon-sm' | 'icon';

export type ButtonProps = ButtonHTMLAttributes<HTMLButtonElement> & {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Why the button is disabled, shown on hover and on keyboard focus while it is. */
  disabledReason?: string;
  /** Gives the child, usually a link, the look of the button. */
  asChild?: boolean;
  ref?: Ref<HTMLButtonElement>;
};

function refuse(event: MouseEvent) {
  event.preventDefault();
  event.stopPropagation();
}

/**
 * A disabled button that tells why stays a stop for the keyboard and hears the pointer, but does
 * nothing. It keeps its place in the layout, and the focus where it has that.
 */
function explainedAttributes({
  disabled: _disabled,
  title: _title,
  ...attributes
}: ButtonHTMLAttributes<HTMLButtonElement>) {
  const inert = Object.entries(attributes).filter(([name]) => !/^on[A-Z]/.test(name));
  return { ...Object.fromEntries(inert), 'aria-disabled': true, onClick: refuse };
}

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
  return (
    <>
      <button
        ref={composedRef}
        type={type}
        {...look}
        {...(reason ? explainedAttributes(attributes) : attributes)}
        aria-describedby={reason ? reasonId : attributes['aria-describedby']}
      />
      {reason && <ControlHint id={reasonId} reason={reason} control={control} />}
    </>
  );
}
