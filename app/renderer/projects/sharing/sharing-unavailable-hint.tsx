/*
 * Renders an info button that explains why sharing is unavailable, as a tooltip if there is
 * nothing to retry, or as a popover with a retry button otherwise. The same button element serves
 * both cases.
 */
import { Info } from 'lucide-react';
import type { SyntheticEvent } from 'react';
import { Button, Icon, Popover, PopoverContent, PopoverTrigger, ShortcutTooltip } from '../../kit';

/**
 * Keeps presses on the info button from also reaching handlers of the elements around it, such as
 * a menu that would react to the click.
 */
const stay = (event: SyntheticEvent) => event.stopPropagation();

/** An info button next to the menu item “Share”. The button shows why the project can't be shared. */
export function SharingUnavailableHint({
  reason,
  onRetry,
  checking = false,
}: {
  reason: string;
  onRetry?(): void;
  /**
   * Matters only together with onRetry: it disables the retry button while a check runs.
   */
  checking?: boolean;
}) {
  const mark = (
    <Button
      variant="ghost"
      size="icon-xs"
      role="menuitem"
      aria-label="Why sharing is unavailable"
      className="icon-button"
      onPointerDown={stay}
      onClick={stay}
    >
      <Icon icon={Info} size={14} />
    </Button>
  );
  if (!onRetry) {
    return (
      <ShortcutTooltip label={reason} side="right">
        {mark}
      </ShortcutTooltip>
    );
  }
  return (
    <Popover>
      <PopoverTrigger asChild>{mark}</PopoverTrigger>
      <PopoverContent side="right" className="sharing-hint">
        <p>{reason}</p>
        <Button variant="link" size="sm" disabled={checking} onClick={onRetry}>
          {checking ? 'Checking…' : 'Retry sharing check'}
        </Button>
      </PopoverContent>
    </Popover>
  );
}
