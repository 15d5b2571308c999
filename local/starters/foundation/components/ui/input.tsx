/*
 * Renders a native input with shared styling; aria-invalid turns its border to the error colour.
 */
import type { ComponentProps } from 'react';
import { cn } from '../../lib/utils';

/**
 * The text is larger below the md breakpoint, as some mobile browsers zoom in on focused fields
 * under 16px.
 */
function Input({ className, type, ...props }: ComponentProps<'input'>) {
  return (
    <input
      type={type}
      data-slot="input"
      className={cn(
        'h-9 w-full min-w-0 rounded-md border border-input bg-background px-3 text-base md:text-sm',
        'placeholder:text-muted-foreground focus-ring aria-invalid:border-destructive',
        'disabled:pointer-events-none disabled:opacity-50',
        'file:mr-3 file:h-full file:border-0 file:bg-transparent file:text-sm file:font-medium',
        className,
      )}
      {...props}
    />
  );
}

export { Input };
