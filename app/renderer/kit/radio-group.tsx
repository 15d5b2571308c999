/*
 * Wraps the Radix radio group in the kit's class names and gives each button an optional label.
 * Selection is left to Radix, which receives the remaining props.
 */
import { RadioGroup as Primitive } from 'radix-ui';
import { type ComponentProps, useId } from 'react';
import { classNames } from './class-names';

export function RadioGroup({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      data-slot="radio-group"
      className={classNames('radio-group', className)}
      {...props}
    />
  );
}

/** A radio button, with its label as children. */
export function RadioGroupItem({
  className,
  children,
  id,
  ...props
}: ComponentProps<typeof Primitive.Item>) {
  const ownId = useId();
  // The label's `htmlFor` needs an id to point to, so a generated one fills in when the caller
  // gives none.
  const itemId = id ?? ownId;
  const mark = (
    <Primitive.Item
      id={itemId}
      data-slot="radio-group-item"
      className={classNames('radio-group__item', className)}
      {...props}
    >
      <Primitive.Indicator data-slot="radio-group-indicator" className="radio-group__indicator" />
    </Primitive.Item>
  );
  // Without children there is no label element, so the caller has to name the button.
  if (!children) return mark;
  return (
    <label htmlFor={itemId} className="choice">
      {mark}
      {children}
    </label>
  );
}
