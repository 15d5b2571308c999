import { useComposedRefs } from 'radix-ui/internal';
import { type CSSProperties, type Ref, type TextareaHTMLAttributes, useRef } from 'react';
import { classNames } from './class-names';
import { hasKeyboardFocus, replaceDisabledWithAriaDisabled } from './focusable-disabled-attributes';
import { keepFieldFocusedOnDoubleClick } from './ignore-second-press';
import { useCaretAtEnd } from './use-caret-at-end';

/** A text field that grows with its content. Its minimum height is `rows`. */
export function Textarea({
  className,
  rows = 3,
  style,
  ref,
  ...attributes
}: TextareaHTMLAttributes<HTMLTextAreaElement> & { ref?: Ref<HTMLTextAreaElement> }) {
  const field = useRef<HTMLTextAreaElement>(null);
  useCaretAtEnd(field);
  return (
    <textarea
      ref={useComposedRefs(field, ref, attributes.autoFocus ? keepFieldFocusedOnDoubleClick : null)}
      data-slot="textarea"
      rows={rows}
      className={classNames('input textarea', className)}
      style={{ '--rows': rows, ...style } as CSSProperties}
      // The `disabled` attribute would remove the keyboard focus, so a focused field becomes read-only instead.
      {...(attributes.disabled && hasKeyboardFocus(field)
        ? { ...replaceDisabledWithAriaDisabled(attributes), readOnly: true }
        : attributes)}
    />
  );
}
