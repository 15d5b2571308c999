import { useComposedRefs } from 'radix-ui/internal';
import {
  type CSSProperties,
  type Ref,
  type TextareaHTMLAttributes,
  useLayoutEffect,
  useRef,
} from 'react';
import { classNames } from './class-names';
import { isHeld, refusingAttributes } from './refusing-attributes';

/** Grows with its text, from `rows` lines on. */
export function Textarea({
  className,
  rows = 3,
  style,
  ref,
  ...attributes
}: TextareaHTMLAttributes<HTMLTextAreaElement> & { ref?: Ref<HTMLTextAreaElement> }) {
  const field = useRef<HTMLTextAreaElement>(null);
  // Else the browser would put what is typed next before the text that stands there already.
  useLayoutEffect(() => {
    const end = field.current?.value.length;
    if (end) field.current?.setSelectionRange(end, end);
  }, []);
  return (
    <textarea
      ref={useComposedRefs(field, ref)}
      data-slot="textarea"
      rows={rows}
      className={classNames('input textarea', className)}
      style={{ '--rows': rows, ...style } as CSSProperties}
      {...(attributes.disabled && isHeld(field)
        ? { ...refusingAttributes(attributes), readOnly: true }
        : attributes)}
    />
  );
}
