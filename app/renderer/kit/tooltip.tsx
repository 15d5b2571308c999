import { Tooltip as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';

export function TooltipProvider({
  delayDuration = 0,
  ...props
}: ComponentProps<typeof Primitive.Provider>) {
  return (
    <Primitive.Provider data-slot="tooltip-provider" delayDuration={delayDuration} {...props} />
  );
}

export function Tooltip(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="tooltip" {...props} />;
}

export function TooltipTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="tooltip-trigger" {...props} />;
}

/** The content of a tooltip that a screen assembles itself. */
export function TooltipContent({
  className,
  sideOffset = 0,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="tooltip-content"
        sideOffset={sideOffset}
        className={classNames('tooltip tooltip--composed', className)}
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
