import type { MouseEvent } from 'react';
import { Button } from './button';
import { classNames } from './class-names';
import { Icon, type IconGlyph } from './icon';

export type IconButtonProps = {
  icon: IconGlyph;
  /** The tooltip, which is also the accessible name. */
  title?: string;
  onClick?: (event: MouseEvent<HTMLButtonElement>) => void;
  disabled?: boolean;
  disabledReason?: string;
  /** The size of the icon in pixels. */
  size?: number;
  className?: string;
};

/** A button that shows only an icon, with its title as a tooltip. */
export function IconButton(props: IconButtonProps) {
  const { icon, title, size = 14, className, ...button } = props;
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      title={title}
      aria-label={title}
      className={classNames('icon-button', className)}
      {...button}
    >
      <Icon icon={icon} size={size} />
    </Button>
  );
}
