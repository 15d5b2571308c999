/*
 * Wraps the four Radix tab parts so that they carry the kit's own class names, while Radix keeps
 * the behavior and state. Each wrapper takes `className` out of the props and merges it with its
 * own class, so a caller adds to the styling. The remaining props come last, so a caller can
 * replace even `data-slot`.
 */
import { Tabs as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { classNames } from './class-names';

export function Tabs({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="tabs" className={classNames('tabs', className)} {...props} />;
}

export function TabsList({ className, ...props }: ComponentProps<typeof Primitive.List>) {
  return (
    <Primitive.List
      data-slot="tabs-list"
      className={classNames('tabs__list', className)}
      {...props}
    />
  );
}

export function TabsTrigger({ className, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      data-slot="tabs-trigger"
      className={classNames('tabs__trigger', className)}
      {...props}
    />
  );
}

export function TabsContent({ className, ...props }: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Content
      data-slot="tabs-content"
      className={classNames('tabs__content', className)}
      {...props}
    />
  );
}
