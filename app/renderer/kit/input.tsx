import type { InputHTMLAttributes, Ref } from 'react';
import { classNames } from './class-names';

export function Input({
  className,
  ...attributes
}: InputHTMLAttributes<HTMLInputElement> & { ref?: Ref<HTMLInputElement> }) {
  return <input data-slot="input" className={classNames('input', className)} {...attributes} />;
}
