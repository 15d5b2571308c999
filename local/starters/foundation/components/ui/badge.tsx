/*
 * Renders a small label in one of four color variants, either as a `span` or as the caller's own
 * element, and exports the styles for use elsewhere.
 */
import { cva, type VariantProps } from 'class-variance-authority';
import { Slot } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from '../../lib/utils';

/**
 * The `[a&]` hover colors apply only if the badge itself is a link, so plain labels don't look
 * clickable.
 */
const badgeVariants = cva(
  [
    'inline-flex w-fit shrink-0 items-center gap-1 rounded-full border border-transparent',
    'px-2 py-0.5 text-xs font-medium whitespace-nowrap focus-ring [&>svg]:size-3',
  ],
  {
    variants: {
      variant: {
        default: 'bg-primary text-primary-foreground [a&]:hover:bg-primary-hover',
        secondary: 'bg-secondary text-secondary-foreground [a&]:hover:bg-secondary/75',
        destructive: 'bg-destructive text-destructive-foreground [a&]:hover:bg-destructive/85',
        outline: 'border-border text-foreground [a&]:hover:bg-accent',
      },
    },
    defaultVariants: { variant: 'default' },
  },
);

function Badge({
  className,
  variant,
  asChild = false,
  ...props
}: ComponentProps<'span'> & VariantProps<typeof badgeVariants> & { asChild?: boolean }) {
  // With `asChild`, the slot passes the classes and props to its single child: a badge around an
  // `a` renders just that link, without a `span`.
  const Element = asChild ? Slot.Root : 'span';
  return (
    <Element data-slot="badge" className={cn(badgeVariants({ variant }), className)} {...props} />
  );
}

export { Badge, badgeVariants };
