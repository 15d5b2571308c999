import { ChevronDown } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Button, classNames, Icon } from '../../kit';
import './selector-trigger.css';

/** A button below the prompt that shows the current choice and opens its picker. */
export function SelectorTrigger({
  isOpen,
  className,
  children,
  ...props
}: ComponentProps<typeof Button> & { isOpen: boolean }) {
  return (
    <Button
      variant="ghost"
      size="sm"
      aria-expanded={isOpen}
      className={classNames('u-prompt__selector-trigger', className)}
      {...props}
    >
      {children}
    </Button>
  );
}

export const DropdownChevron = () => (
  <Icon icon={ChevronDown} size={12} className="u-prompt__selector-chevron" />
);
