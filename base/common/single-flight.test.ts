/*
 * Makes two requests at once, and a third while their shared operation is running.
 */
import { expect, it } from 'vitest';
import { SharedRequests } from './single-flight';

it('SharedRequests returns one result for simultaneous requests with the same key, and a new result for later ones', async () => {
  const questions = new SharedRequests<number>();
  let answers = 0;
  let later: Promise<number> | undefined;
  const ask = () =>
    questions.ask('a', async () => {
      // The key is free again before the operation starts, so this request gets a run of its own.
      // `??=` keeps that run from asking again.
      later ??= ask();
      answers += 1;
      return answers;
    });
  expect(await Promise.all([ask(), ask()])).toEqual([1, 1]);
  expect(await later).toBe(2);
});
