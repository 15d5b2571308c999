/*
 * Puts a search icon before an `Input`. `className` styles the wrapper, whereas the other props
 * reach the input and can override its type.
 */
import { Search } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';
import { Icon, iconSizes } from './icon';
import { Input } from './input';

export function SearchInput({ className, ...props }: ComponentProps<typeof Input>) {
  return (
    <div className={classNames('search-input', className)}>
      <Icon icon={Search} size={iconSizes.sm} />
      <Input type="search" {...props} />
    </div>
  );
}
