import { expect, it } from 'vitest';
import { compareWith } from './similar-texts';

const LICENCE = `/*
 * Copyright 2026 the authors of the shop. You may use this file as long as you keep these words in each copy of it,
 * and name whoever has changed it. It comes without any warranty, also where the law would have one otherwise.
 */
`;
const textOf = (what: string) =>
  Array.from({ length: 15 }, (_, place) => `count the ${what} of shelf ${place * 7}\n`).join('');

it.each([
  ['another file under the same licence', `${LICENCE}${textOf('pears')}`, false, false],
  ['a copy with work of its own', `${LICENCE}${textOf('apples')}And the pears.`, true, true],
  ['half of it', textOf('apples').slice(0, 180), true, true],
  ['what has a part of it', `${textOf('pears')}${textOf('apples').slice(0, 280)}`, true, false],
])('tells %s from the user’s own file', async (_what, text, isMoved, isCopied) => {
  const own = { name: 'own', text: `${LICENCE}${textOf('apples')}` };
  const found = [false, true].map(async (isThere) =>
    (await compareWith([{ ...own, isThere }]))(text),
  );
  expect(await Promise.all(found)).toEqual(
    [isMoved, isCopied].map((is) => (is ? 'own' : undefined)),
  );
});
