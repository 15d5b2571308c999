/*
 * Checks when `compareWith` recognizes a text as made from the user's own file. The first group of
 * tests varies how much is shared and whether the own file still exists; the second passes in text
 * from the project's other files, which must not count as the user's work.
 */
import { expect, it } from 'vitest';
import { compareWith } from './similar-texts';

const LICENCE = `/*
 * Copyright 2026 the authors of the shop. You may use this file as long as you keep these words in each copy of it,
 * and name whoever has changed it. It comes without any warranty, also where the law would have one otherwise.
 */
`;
/**
 * Makes 15 lines that differ in their shelf number, from 0 to 98. With `apples` that is 433
 * characters.
 */
const textOf = (what: string) =>
  Array.from({ length: 15 }, (_, place) => `count the ${what} of shelf ${place * 7}\n`).join('');

// The two flags say whether the own file is expected as the origin if it is gone, and if it is
// still there. In the last row, 280 characters about apples follow 418 about pears: enough for a
// file that is gone, but not for one that still exists.
it.each([
  ['another file under the same licence', `${LICENCE}${textOf('pears')}`, false, false],
  ['a copy with work of its own', `${LICENCE}${textOf('apples')}And the pears.`, true, true],
  ['half of it', textOf('apples').slice(0, 180), true, true],
  ['what has a part of it', `${textOf('pears')}${textOf('apples').slice(0, 280)}`, true, false],
])('tells %s from the user’s own file', async (_what, text, isMoved, isCopied) => {
  const own = { name: 'own', text: `${LICENCE}${textOf('apples')}` };
  const found = [false, true].map(async (isThere) =>
    (await compareWith([{ ...own, isThere }], async () => ''))(text),
  );
  expect(await Promise.all(found)).toEqual(
    [isMoved, isCopied].map((is) => (is ? 'own' : undefined)),
  );
});

/**
 * Two routes share the licence and the whole frame, and differ only in the name and in `work`.
 */
const routeOf = (what: string, work: string) => `${LICENCE}
router.get('/', requireUser, async (request, response, next) => {
  try {
    const ${what}s = await database('${what}s').where({ shop: request.user.shop }).orderBy('created');
    response.json({ ${what}s });
  } catch (error) {
    next(error);
  }
});
router.post('/', requireUser, async (request, response, next) => {
  try {
    ${work}
    response.status(201).json({ ${what} });
  } catch (error) {
    next(error);
  }
});
`;
const CUSTOMER = `const isTrusted = request.body.revenue > 25000 && !request.body.remindedTwice;
    const customer = await createCustomer({ ...request.body, isTrusted, discount: isTrusted ? 12 : 3 });`;

it.each([
  [
    'what was written after its pattern',
    routeOf('order', 'const order = await placeOrder(request.body.items);'),
    false,
  ],
  [
    'its own work in another frame',
    `export async function add(request) {\n  ${CUSTOMER}\n  return customer;\n}`,
    true,
  ],
  ['the same, reworked', routeOf('client', CUSTOMER.replace('customer =', 'client =')), true],
])('tells %s by what the project’s other files don’t have', async (_what, text, isMoved) => {
  const own = { name: 'customers.ts', text: routeOf('customer', CUSTOMER), isThere: false };
  // Has the same frame as the own file, so only the lines of `CUSTOMER` are left to tell the
  // user's work by. The `order` route shares nothing but the frame and isn't matched.
  const product = routeOf('product', 'const product = await addToShelf(request.body);');
  const originOf = await compareWith([own], async () => product);
  expect(await originOf(text)).toBe(isMoved ? own.name : undefined);
  // Where it is the first of its kind, all of it is the user's.
  const first = await compareWith([own], async () => '');
  expect(await first(text)).toBe(own.name);
});
