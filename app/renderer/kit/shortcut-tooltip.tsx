import { Tooltip } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { openOnAskedFocus } from './tooltip';

const delayMs = 100;

export type ShortcutTooltipProps = {
  label: ReactNode;
  /** Shown as written, after the label. */
  shortcut?: string;
  side?: 'top' | 'bottom' | 'left' | 'right';
  /** The control itself becomes the trigger. */
  children: ReactElement;
};

export function ShortcutTooltip({
  label,
  shortcut,
  side = 'bottom',
  children,
}: ShortcutTooltipProps) {
  return (
    <Tooltip.Provider delayDuration={delayMs} skipDelayDuration={delayMs} disableHoverableContent>
      <Tooltip.Root>
        <Tooltip.Trigger asChild onFocus={openOnAskedFocus}>
          {children}
        </Tooltip.Trigger>
        <Tooltip.Portal>
          <Tooltip.Content
            side={side}
            sideOffset={8}
            collisionPadding={8}
            className="tooltip tooltip--shortcut"
            style={{ pointerEvents: 'none' }}
          >
            {label}
            {shortcut && <kbd className="tooltip__shortcut">{shortcut}</kbd>}
          </Tooltip.Content>
        </Tooltip.Portal>
      </Tooltip.Root>
    </Tooltip.Provider>
  );
}
