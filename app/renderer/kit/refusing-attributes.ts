import type { RefObject } from 'react';

interface Attributes {
  disabled?: boolean;
  title?: string;
}

/** Whoever is in a control would be nowhere as soon as it is disabled, as it is while it saves. */
export const isHeld = (control: RefObject<HTMLElement | null>): boolean =>
  control.current !== null && control.current === document.activeElement;

/** A disabled control that stays a stop for the keyboard, keeps the focus, and does nothing. */
export function refusingAttributes({
  disabled: _disabled,
  title: _title,
  ...attributes
}: Attributes) {
  const inert = Object.entries(attributes).filter(([name]) => !/^on[A-Z]/.test(name));
  return { ...Object.fromEntries(inert), 'aria-disabled': true };
}
