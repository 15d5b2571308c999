import type { ComponentProps } from 'react';
import { Field } from '../kit';
import './field-row.css';

/** A labeled field with lines above and below. */
export const FieldRow = (props: Omit<ComponentProps<typeof Field>, 'className'>) => (
  <Field className="setting setting--field" {...props} />
);
