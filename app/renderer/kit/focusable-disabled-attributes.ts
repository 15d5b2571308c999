import type { RefObject } from 'react';

interface Attributes {
  disabled?: boolean;
  title?: string;
}

/**
 * Returns whether the control has the focus. If so, it must not get the `disabled` attribute, because it would lose the
 * focus.
 */
export const hasKeyboardFocus = (control: RefObject<HTMLElement | null>): boolean =>
  control.current !== null && control.current === document.activeElement;

/**
 * Returns attributes for a disabled control that keeps the focus and can still be reached by keyboard, but does
 * nothing.
 */
export function replaceDisabledWithAriaDisabled({
  disabled: _disabled,
  title: _title,
  ...attributes
}: Attributes) {
  const inert = Object.entries(attributes).filter(([name]) => !/^on[A-Z]/.test(name));
  return { ...Object.fromEntries(inert), 'aria-disabled': true };
}
