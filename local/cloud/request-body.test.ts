import { expect, it } from 'vitest';
import { z } from 'zod';
import { validate } from './request-body';

it('a validation error states the maximum length of a text, or names the invalid property', () => {
  const chat = z.object({ title: z.string().max(3), pinned: z.boolean() });
  expect(() => validate(chat, { title: 'Shop', pinned: true })).toThrow(
    'This text is too long. The maximum is 3 characters.',
  );
  expect(() => validate(chat, { title: 'Go', pinned: 1 })).toThrow(/^pinned: /);
});
