/*
 * Runs the same check on both kinds of text field: becoming disabled must not cost the focused
 * field its focus, while a field without focus gets the real attribute.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Input } from './input';
import { Textarea } from './textarea';

afterEach(cleanup);

it.each([Input, Textarea])(
  'a focused text field keeps the focus when it becomes disabled',
  (Field) => {
    const form = (isSaving: boolean) => (
      <>
        <Field aria-label="Name" value="a" disabled={isSaving} onChange={vi.fn()} />
        <Field aria-label="Reason" value="b" disabled={isSaving} onChange={vi.fn()} />
      </>
    );
    const { rerender } = render(form(false));
    const [name, reason] = screen.getAllByRole<HTMLInputElement>('textbox');
    // The focus must be set before the rerender, because the expected attributes depend on which
    // field has it at that moment.
    act(() => name?.focus());
    rerender(form(true));
    // With the `disabled` attribute, the field would lose the focus.
    expect(name).toMatchObject({ disabled: false, readOnly: true });
    expect(reason).toMatchObject({ disabled: true });
    rerender(form(false));
    expect(name).toMatchObject({ disabled: false, readOnly: false });
  },
);
