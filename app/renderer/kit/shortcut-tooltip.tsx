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
import { isFocusAsked } from './tooltip';

const DELAY_MS = 100;

export type ShortcutTooltipProps = {
  label: ReactNode;
  /** Shown as written, after the label. */
  shortcut?: string;
  side?: 'top' | 'bottom' | 'left' | 'right';
  /** The control itself becomes the trigger. */
  children: ReactElement;
};

/** Stands for the control, which is on the page long before its tooltip. */
function Control({ element, ref }: { element: HTMLElement; ref?: Ref<HTMLElement> }) {
  useImperativeHandle(ref, () => element, [element]);
  return null;
}

/** There is only one at a time. */
let closeLast = () => {};

/** A page has dozens of them, and most are never asked for: until then there is only the control. */
export function ShortcutTooltip({
  label,
  shortcut,
  side = 'bottom',
  children,
}: ShortcutTooltipProps) {
  const id = useId();
  const [control, setControl] = useState<HTMLElement | null>(null);
  const [state, setState] = useState<'closed' | 'delayed-open' | 'instant-open'>('closed');
  /** Runs, or has run, since the pointer came. */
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
          if (isFocusAsked(event)) open(event.currentTarget, 'instant-open');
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
