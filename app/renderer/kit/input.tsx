import { useComposedRefs } from 'radix-ui/internal';
import { type InputHTMLAttributes, type Ref, useRef } from 'react';
import { classNames } from './class-names';
import { hasKeyboardFocus, replaceDisabledWithAriaDisabled } from './focusable-disabled-attributes';
import { keepFieldFocusedOnDoubleClick } from './ignore-second-press';

/**
 * A text field. If it is disabled while it has the focus, it becomes read-only instead, so that it doesn't lose the
 * focus.
 */
export function Input({
  className,
  ref,
  ...attributes
}: InputHTMLAttributes<HTMLInputElement> & { ref?: Ref<HTMLInputElement> }) {
  const field = useRef<HTMLInputElement>(null);
  return (
    <input
      ref={useComposedRefs(field, ref, attributes.autoFocus ? keepFieldFocusedOnDoubleClick : null)}
      data-slot="input"
      className={classNames('input', className)}
      {...(attributes.disabled && hasKeyboardFocus(field)
        ? { ...replaceDisabledWithAriaDisabled(attributes), readOnly: true }
        : attributes)}
    />
  );
}
