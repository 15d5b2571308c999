'use client';

import { cva, type VariantProps } from 'class-variance-authority';
import type { ComponentProps, ReactNode } from 'react';
import { cn } from '../../lib/utils';
import { Label } from './label';
import { Separator } from './separator';

/**
 * Browsers give a fieldset a minimum width of its content; min-w-0 lifts that, so it can shrink in
 * a narrow layout.
 */
function FieldSet({ className, ...props }: ComponentProps<'fieldset'>) {
  return (
    <fieldset
      data-slot="field-set"
      className={cn('flex min-w-0 flex-col gap-6', className)}
      {...props}
    />
  );
}

/**
 * A legend is laid out outside the flex column of its fieldset, so the gap there does not reach it
 * and it needs its own bottom margin. The variant changes only the text size.
 */
function FieldLegend({
  className,
  variant = 'legend',
  ...props
}: ComponentProps<'legend'> & { variant?: 'legend' | 'label' }) {
  return (
    <legend
      data-slot="field-legend"
      data-variant={variant}
      className={cn('mb-3 font-medium', variant === 'label' ? 'text-sm' : 'text-base', className)}
      {...props}
    />
  );
}

/**
 * Names itself as a container, which the responsive orientation of Field measures.
 */
function FieldGroup({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="field-group"
      className={cn('@container/field-group flex w-full flex-col gap-6', className)}
      {...props}
    />
  );
}

/**
 * The responsive case asks for the width of the nearest FieldGroup, not of the window. With no
 * FieldGroup around it the query does not match and the field stays stacked.
 */
const fieldVariants = cva('group flex w-full gap-2 data-[invalid=true]:text-destructive', {
  variants: {
    orientation: {
      vertical: 'flex-col',
      horizontal: 'flex-row items-center',
      responsive: 'flex-col @md/field-group:flex-row @md/field-group:items-center',
    },
  },
  defaultVariants: { orientation: 'vertical' },
});

/** One control with its label, description and error; `data-invalid` marks it as wrong. */
function Field({
  className,
  orientation = 'vertical',
  ...props
}: ComponentProps<'div'> & VariantProps<typeof fieldVariants>) {
  // The default orientation is set in the parameters as well as in the variants, since
  // data-orientation needs the value too. The group class lets a Label inside react to
  // data-disabled="true" on this element.
  return (
    <div
      role="group"
      data-slot="field"
      data-orientation={orientation}
      className={cn(fieldVariants({ orientation }), className)}
      {...props}
    />
  );
}

function FieldContent({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="field-content"
      className={cn('flex flex-1 flex-col gap-1', className)}
      {...props}
    />
  );
}

/**
 * Label spreads its props after its own data-slot, so "field-label" replaces "label".
 */
function FieldLabel(props: ComponentProps<typeof Label>) {
  return <Label data-slot="field-label" {...props} />;
}

/**
 * A plain div, so unlike FieldLabel it is not tied to a control and a click on it focuses nothing.
 */
function FieldTitle({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="field-title"
      className={cn('flex items-center gap-2 text-sm leading-tight font-medium', className)}
      {...props}
    />
  );
}

function FieldDescription({ className, ...props }: ComponentProps<'p'>) {
  return (
    <p
      data-slot="field-description"
      className={cn(
        'text-sm text-muted-foreground [&>a]:underline [&>a]:underline-offset-4',
        className,
      )}
      {...props}
    />
  );
}

/**
 * Without children this is one line across; with them the text stands between two lines that share
 * the remaining width equally.
 */
function FieldSeparator({ className, children, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="field-separator"
      className={cn('flex items-center gap-3 text-sm text-muted-foreground', className)}
      {...props}
    >
      <Separator className="flex-1" />
      {children && (
        <>
          <span>{children}</span>
          <Separator className="flex-1" />
        </>
      )}
    </div>
  );
}

interface FieldErrorProps extends ComponentProps<'div'> {
  /** As form libraries report them; each message is shown once. */
  errors?: ({ message?: string } | undefined)[];
}

function FieldError({ className, children, errors = [], ...props }: FieldErrorProps) {
  // Undefined entries and empty messages drop out, and the set keeps the first of equal ones in
  // order. Errors of "Required", undefined and "Required" leave one message, shown as plain text;
  // two different ones become a list. Being unique, the messages can serve as keys.
  const messages = [...new Set(errors.map((error) => error?.message).filter(Boolean))];
  // Children take precedence; the messages are used only when there are none.
  let content: ReactNode = children;
  if (!content && messages.length === 1) content = messages[0];
  if (!content && messages.length > 1) {
    content = (
      <ul className="list-disc pl-4">
        {messages.map((message) => (
          <li key={message}>{message}</li>
        ))}
      </ul>
    );
  }
  // With nothing to say no element is rendered, so there is no empty alert taking up a gap in the
  // field.
  if (!content) return null;
  return (
    <div
      role="alert"
      data-slot="field-error"
      className={cn('text-sm text-destructive', className)}
      {...props}
    >
      {content}
    </div>
  );
}

export {
  Field,
  FieldContent,
  FieldDescription,
  FieldError,
  FieldGroup,
  FieldLabel,
  FieldLegend,
  FieldSeparator,
  FieldSet,
  FieldTitle,
};
