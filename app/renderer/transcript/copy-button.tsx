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
  /** The text to copy, or a function that returns it. */
  text: string | (() => string);
  label: string;
  copiedLabel: string;
  /** The side of the button on which its tooltip appears. Without a side, the button has no tooltip, only a `title`. */
  tooltipSide?: 'top' | 'bottom';
  resetDelayMs?: number;
  disabled?: boolean;
  className?: string;
}

/** A button that copies a text, and shows a check mark after the text was copied successfully. */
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
  const currentLabel = copied ? copiedLabel : label;
  const button = (
    <Button
      variant="ghost"
      size="icon-sm"
      className={className}
      title={tooltipSide ? undefined : currentLabel}
      aria-label={currentLabel}
      disabled={disabled}
      // Keeps the tooltip open when the button is pressed.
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
    <ShortcutTooltip label={currentLabel} side={tooltipSide}>
      {button}
    </ShortcutTooltip>
  ) : (
    button
  );
}
