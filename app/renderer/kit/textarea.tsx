import type { CSSProperties, Ref, TextareaHTMLAttributes } from 'react';
import { classNames } from './class-names';

/** Grows with its text, from `rows` lines on. */
export function Textarea({
  className,
  rows = 3,
  style,
  ...attributes
}: TextareaHTMLAttributes<HTMLTextAreaElement> & { ref?: Ref<HTMLTextAreaElement> }) {
  return (
    <textarea
      data-slot="textarea"
      rows={rows}
      className={classNames('input textarea', className)}
      style={{ '--rows': rows, ...style } as CSSProperties}
      {...attributes}
    />
  );
}
