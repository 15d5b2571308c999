/*
 * Renders the host for sonner's messages with the kit's icons, colors and current theme, and
 * exports `toast` again so that other code can import both from here. `Toaster` reads the theme
 * from the context, so it must be inside `ThemeRoot`, or it throws.
 */
import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert } from 'lucide-react';
import type { CSSProperties } from 'react';
import { Toaster as Host, type ToasterProps } from 'sonner';
import { classNames } from './class-names';
import { Icon } from './icon';
import { MESSAGE_CORNER_CLASS } from './message-corner';
import { useTheme } from './theme';
import './toaster.css';

export { toast } from 'sonner';

const icons: ToasterProps['icons'] = {
  success: <Icon icon={CircleCheck} />,
  info: <Icon icon={Info} />,
  warning: <Icon icon={TriangleAlert} />,
  error: <Icon icon={CircleAlert} />,
  loading: <Icon icon={LoaderCircle} className="is-spinning" />,
};

/**
 * The cast is needed because `CSSProperties` has no custom properties. A caller's `style` is
 * spread after these values, so it can replace single ones.
 */
const colours = {
  '--normal-bg': 'var(--popover)',
  '--normal-text': 'var(--popover-foreground)',
  '--normal-border': 'var(--border)',
  '--border-radius': 'var(--radius)',
} as CSSProperties;

/** Displays the messages of `toast`. Must be rendered only once in the window. */
export function Toaster({ className, style, ...props }: ToasterProps) {
  const { resolvedTheme } = useTheme();
  return (
    <div className={MESSAGE_CORNER_CLASS}>
      <Host
        theme={resolvedTheme}
        className={classNames('toaster group', className)}
        icons={icons}
        offset={16}
        style={{ ...colours, ...style }}
        {...props}
      />
    </div>
  );
}
