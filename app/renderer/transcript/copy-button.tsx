import { Check } from 'lucide-react';
import {
  Button,
  CopyIcon,
  Icon,
  ShortcutTooltip,
  useAnimatedIconHover,
  useCopyToClipboard,
} from '../kit';

const ICON_SIZE = 14;
const ICON_SECONDS = 0.6;

interface CopyButtonProps {
  /** A function for one that is only put together when it is wanted. */
  text: string | (() => string);
  label: string;
  copiedLabel: string;
  /** Where a tooltip of the kit stands, which goes on to say that the text was copied. */
  tooltipSide?: 'top' | 'bottom';
  resetDelayMs?: number;
  disabled?: boolean;
  className?: string;
}

/** Its check mark shows only after a copy that worked. */
export function CopyButton({
  text,
  label,
  copiedLabel,
  tooltipSide,
  resetDelayMs,
  disabled,
  className,
}: CopyButtonProps) {
  const { copied, copy } = useCopyToClipboard({ resetDelayMs });
  const { ref, hoverProps } = useAnimatedIconHover();
  const words = copied ? copiedLabel : label;
  const button = (
    <Button
      variant="ghost"
      size="icon-sm"
      className={className}
      title={tooltipSide ? undefined : words}
      aria-label={words}
      disabled={disabled}
      // Else a tooltip closes with the press.
      onPointerDown={(event) => tooltipSide && event.preventDefault()}
      onClick={(event) => {
        event.preventDefault();
        void copy(typeof text === 'string' ? text : text());
      }}
      {...hoverProps}
    >
      {copied ? (
        <Icon icon={Check} size={ICON_SIZE} />
      ) : (
        <CopyIcon ref={ref} size={ICON_SIZE} duration={ICON_SECONDS} />
      )}
    </Button>
  );
  return tooltipSide ? (
    <ShortcutTooltip label={words} side={tooltipSide}>
      {button}
    </ShortcutTooltip>
  ) : (
    button
  );
}
