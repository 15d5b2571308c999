import { useComposedRefs } from 'radix-ui/internal';
import { type InputHTMLAttributes, type Ref, useRef } from 'react';
import { classNames } from './class-names';
import { keepDoubleClick } from './keep-second-press';
import { isHeld, refusingAttributes } from './refusing-attributes';

export function Input({
  className,
  ref,
  ...attributes
}: InputHTMLAttributes<HTMLInputElement> & { ref?: Ref<HTMLInputElement> }) {
  const field = useRef<HTMLInputElement>(null);
  return (
    <input
      ref={useComposedRefs(field, ref, attributes.autoFocus ? keepDoubleClick : null)}
      data-slot="input"
      className={classNames('input', className)}
      {...(attributes.disabled && isHeld(field)
        ? { ...refusingAttributes(attributes), readOnly: true }
        : attributes)}
    />
  );
}
