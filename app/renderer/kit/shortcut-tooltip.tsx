import { Slot, Tooltip } from 'radix-ui';
import {
  type FocusEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { isKeyboardFocus } from './tooltip';

const DELAY_MS = 100;

export type ShortcutTooltipProps = {
  label: ReactNode;
  /** The keyboard shortcut to show after the label, already formatted for the operating system. */
  shortcut?: string;
  side?: 'top' | 'bottom' | 'left' | 'right';
  /** The control that the tooltip describes. */
  children: ReactElement;
};

/** Registers an element that already exists as the trigger of a tooltip. */
function Control({ element, ref }: { element: HTMLElement; ref?: Ref<HTMLElement> }) {
  useImperativeHandle(ref, () => element, [element]);
  return null;
}

/**
 * Closes the tooltip that was opened last. It is called before another one opens, because only one is shown at a time.
 */
let closeLast = () => {};

/**
 * A tooltip with an optional shortcut. Its elements are only created when the tooltip is first needed, because a page
 * has dozens of tooltips.
 */
export function ShortcutTooltip({
  label,
  shortcut,
  side = 'bottom',
  children,
}: ShortcutTooltipProps) {
  const id = useId();
  const [control, setControl] = useState<HTMLElement | null>(null);
  const [state, setState] = useState<'closed' | 'delayed-open' | 'instant-open'>('closed');
  /**
   * The timer that opens the tooltip after a delay. After the tooltip closes, the pointer must leave the control and
   * return before the timer starts again.
   */
  const timer = useRef(0);

  const close = () => {
    clearTimeout(timer.current);
    setState('closed');
  };
  const open = (element: HTMLElement, how: typeof state) => {
    closeLast();
    closeLast = close;
    setControl(element);
    setState(how);
  };
  const isOpen = state !== 'closed';
  return (
    <>
      <Slot.Root
        aria-describedby={isOpen ? id : undefined}
        onPointerMove={({ pointerType, currentTarget }: PointerEvent<HTMLElement>) => {
          if (pointerType === 'touch' || timer.current) return;
          timer.current = window.setTimeout(() => open(currentTarget, 'delayed-open'), DELAY_MS);
        }}
        onPointerLeave={() => {
          close();
          timer.current = 0;
        }}
        onPointerDown={close}
        onClick={close}
        onFocus={(event: FocusEvent<HTMLElement>) => {
          if (isKeyboardFocus(event)) open(event.currentTarget, 'instant-open');
        }}
        onBlur={close}
      >
        {children}
      </Slot.Root>
      {control && (
        <Tooltip.Provider disableHoverableContent>
          <Tooltip.Root open={isOpen} onOpenChange={(opens) => !opens && close()}>
            <Tooltip.Trigger asChild>
              <Control element={control} />
            </Tooltip.Trigger>
            <Tooltip.Portal>
              <Tooltip.Content
                id={id}
                data-state={state}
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
      )}
    </>
  );
}
