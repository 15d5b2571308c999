import { setImmediate as turnOfTheLoop } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { mapWithConcurrency } from './map-with-concurrency';

interface Work {
  resolve(result: number): void;
  reject(error: Error): void;
}

/** Creates operations that run until the test ends them. */
function createWork() {
  const begun = new Map<number, Work>();
  const end = async (item: number, how: (work: Work) => void) => {
    const work = begun.get(item);
    if (!work) throw new Error(`${item} has not begun.`);
    how(work);
    await turnOfTheLoop();
  };
  return {
    begun: () => [...begun.keys()],
    run: (item: number) =>
      new Promise<number>((resolve, reject) => begun.set(item, { resolve, reject })),
    finish: (item: number) => end(item, ({ resolve }) => resolve(item * 10)),
    fail: (item: number) => end(item, ({ reject }) => reject(new Error('Full disk'))),
  };
}

it('mapWithConcurrency returns the results in the order of the items, and limits how many operations run at once', async () => {
  const work = createWork();
  const results = mapWithConcurrency(3, [1, 2, 3, 4, 5], work.run);
  expect(work.begun()).toEqual([1, 2, 3]);
  await work.finish(2);
  expect(work.begun()).toEqual([1, 2, 3, 4]);
  for (const item of [4, 5, 3, 1]) await work.finish(item);
  expect(await results).toEqual([10, 20, 30, 40, 50]);
});

it('mapWithConcurrency starts no more operations after one has failed', async () => {
  const work = createWork();
  const results = mapWithConcurrency(2, [1, 2, 3, 4, 5], work.run);
  const refusal = expect(results).rejects.toThrow('Full disk');
  await work.fail(2);
  await refusal;
  await work.finish(1);
  expect(work.begun()).toEqual([1, 2]);
});
