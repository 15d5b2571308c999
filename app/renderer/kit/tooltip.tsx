import { Tooltip as Primitive } from 'radix-ui';
import type { ComponentProps, FocusEvent } from 'react';
import { classNames } from './class-names';
import { isFocusBeingRestored } from './focus-place';

/**
 * Returns whether a focus event should open a tooltip. It should only do so if the user has moved the focus by
 * keyboard, not after a click or when the focus returns from a menu or modal.
 */
export const isKeyboardFocus = ({ currentTarget }: FocusEvent): boolean =>
  !isFocusBeingRestored() && currentTarget.matches(':focus-visible');

export function TooltipProvider({
  delayDuration = 0,
  ...props
}: ComponentProps<typeof Primitive.Provider>) {
  return (
    <Primitive.Provider
      data-slot="tooltip-provider"
      delayDuration={delayDuration}
      disableHoverableContent
      {...props}
    />
  );
}

export function Tooltip(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="tooltip" {...props} />;
}

export function TooltipTrigger({ onFocus, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      data-slot="tooltip-trigger"
      onFocus={(event) => {
        onFocus?.(event);
        if (!isKeyboardFocus(event)) event.preventDefault();
      }}
      {...props}
    />
  );
}

export function TooltipContent({
  className,
  sideOffset = 0,
  style,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="tooltip-content"
        sideOffset={sideOffset}
        className={classNames('tooltip tooltip--composed', className)}
        style={{ pointerEvents: 'none', ...style }}
        {...props}
      >
        <div data-slot="tooltip-content-body" className="tooltip__body">
          {children}
        </div>
        <Primitive.Arrow asChild>
          <span className="tooltip__arrow" />
        </Primitive.Arrow>
      </Primitive.Content>
    </Primitive.Portal>
  );
}
