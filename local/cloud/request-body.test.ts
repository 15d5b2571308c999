/*
 * Tests which message `validate` throws for a text over its limit, a malformed email address and a
 * wrong type.
 */
import { expect, it } from 'vitest';
import { z } from 'zod';
import { validate } from './request-body';

it('a validation error explains texts that are too long and invalid email addresses, or names the invalid property', () => {
  const chat = z.object({ title: z.string().max(3), pinned: z.boolean() });
  expect(() => validate(chat, { title: 'Shop', pinned: true })).toThrow(
    'This text is too long. The maximum is 3 characters.',
  );
  expect(() => validate(z.object({ email: z.email() }), { email: 'ada@localhost' })).toThrow(
    /^This email address is not valid\.$/,
  );
  // Only the prefix is checked, because the rest of the message comes from Zod.
  expect(() => validate(chat, { title: 'Go', pinned: 1 })).toThrow(/^pinned: /);
});
