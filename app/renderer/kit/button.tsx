import { Slot } from 'radix-ui';
import type { ButtonHTMLAttributes, Ref } from 'react';
import { classNames } from './class-names';
import { DisabledControlHint } from './disabled-control-hint';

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

export function Button(props: ButtonProps) {
  const {
    variant = 'default',
    size = 'default',
    type = 'button',
    className,
    disabledReason,
    asChild = false,
    ...attributes
  } = props;
  const look = {
    'data-slot': 'button',
    'data-variant': variant,
    'data-size': size,
    className: classNames('button', className),
  };
  if (asChild) return <Slot.Root {...look} {...attributes} />;
  const button = <button type={type} {...look} {...attributes} />;
  // A caller that may give a reason keeps one wrapper, so the button is never mounted anew.
  if (!('disabledReason' in props)) return button;
  return (
    <DisabledControlHint reason={attributes.disabled ? disabledReason : undefined} stableWrapper>
      {button}
    </DisabledControlHint>
  );
}
