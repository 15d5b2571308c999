/*
 * Renders a native textarea with the shared field styles; cn puts the caller's className last so
 * it wins conflicts, and the other props pass through unchanged.
 */
import type { ComponentProps } from 'react';
import { cn } from '../../lib/utils';

function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea
      data-slot="textarea"
      className={cn(
        'field-sizing-content min-h-20 w-full rounded-md border border-input bg-background',
        'px-3 py-2 text-base md:text-sm placeholder:text-muted-foreground',
        'focus-ring aria-invalid:border-destructive disabled:cursor-not-allowed disabled:opacity-50',
        className,
      )}
      {...props}
    />
  );
}

export { Textarea };
