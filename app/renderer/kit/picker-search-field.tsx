/*
 * Draws a text input with a search icon in front of it, and leaves the value and events to the
 * caller.
 */
import { Search } from 'lucide-react';
import type { InputHTMLAttributes, Ref } from 'react';
import { classNames } from './class-names';
import { Icon, iconSizes } from './icon';

/** The search field at the top of a `PickerPanel`. */
export function PickerSearchField({
  className,
  ...attributes
}: InputHTMLAttributes<HTMLInputElement> & { ref?: Ref<HTMLInputElement> }) {
  // The caller's attributes, including `ref`, go to the input and can replace its `type`, while
  // `className` is added.
  return (
    <div className="u-picker-search">
      <Icon icon={Search} size={iconSizes.sm} />
      <input
        type="text"
        className={classNames('u-picker-search__input', className)}
        {...attributes}
      />
    </div>
  );
}
