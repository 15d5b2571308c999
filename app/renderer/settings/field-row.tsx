import type { ComponentProps } from 'react';
import { Field } from '../kit';
import './field-row.css';

/** A field between two hairlines, with its label before it. */
export const FieldRow = (props: Omit<ComponentProps<typeof Field>, 'className'>) => (
  <Field className="setting setting--field" {...props} />
);
