/*
 * Wraps the scroll area primitives of Radix with this app's class names and `data-slot`
 * attributes. Callers nest the parts themselves: the viewport and the scroll bars go inside the
 * root. Each wrapper merges `className` with its own class, while other props are spread last and
 * so override the defaults, such as `type`.
 */
import { ScrollArea as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';

/** A scrollable area whose scroll bars are drawn over the content, and only while the pointer is in the area. */
export function ScrollArea({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      data-slot="scroll-area"
      type="hover"
      className={classNames('scroll-area', className)}
      {...props}
    />
  );
}

export function ScrollAreaViewport({
  className,
  ...props
}: ComponentProps<typeof Primitive.Viewport>) {
  return (
    <Primitive.Viewport
      data-slot="scroll-area-viewport"
      className={classNames('scroll-area__viewport', className)}
      {...props}
    />
  );
}

/**
 * Brings its own thumb. This replaces children from the caller, because nested JSX wins over
 * spread props.
 */
export function ScrollAreaScrollbar({
  className,
  ...props
}: ComponentProps<typeof Primitive.Scrollbar>) {
  return (
    <Primitive.Scrollbar
      data-slot="scroll-area-scrollbar"
      className={classNames('scroll-area__scrollbar', className)}
      {...props}
    >
      <Primitive.Thumb data-slot="scroll-area-thumb" className="scroll-area__thumb" />
    </Primitive.Scrollbar>
  );
}

export const ScrollAreaCorner = Primitive.Corner;
