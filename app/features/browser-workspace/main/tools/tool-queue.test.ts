/*
 * Checks the order in which `ToolQueue` starts calls, using operations that finish only when the
 * test ends them.
 */
import { expect, it } from 'vitest';
import { ToolQueue } from './tool-queue';

function createQueue() {
  const queue = new ToolQueue();
  const events: string[] = [];
  const ends = new Map<string, () => void>();
  const call = (name: string, workspaceId: string, tabId?: string) =>
    queue.run(workspaceId, tabId, () => {
      // Records the start of the operation, not the moment it was queued.
      events.push(name);
      return new Promise<void>((resolve, reject) =>
        ends.set(name, name.startsWith('failing') ? () => reject(new Error(name)) : resolve),
      );
    });
  // Waits for a timer so that pending promise callbacks can start the next calls. An unknown name
  // ends nothing and only waits.
  const end = async (name: string) => {
    ends.get(name)?.();
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { call, end, events };
}

it('tool calls wait for earlier calls that use the same tab or the whole workspace', async () => {
  const { call, end, events } = createQueue();
  const failing = call('failing', 'w', 'a');
  const calls = [
    call('second on a', 'w', 'a'),
    call('on b', 'w', 'b'),
    call('on all', 'w'),
    call('late on b', 'w', 'b'),
    call('elsewhere', 'other', 'a'),
  ];
  await end('');
  expect(events).toEqual(['failing', 'on b', 'elsewhere']);
  // The rejection is expected before it is triggered, so it never goes unhandled. A failed call
  // must still release its tab.
  await Promise.all([expect(failing).rejects.toThrow(), end('failing')]);
  await end('on b');
  expect(events.slice(3)).toEqual(['second on a']);
  await end('second on a');
  expect(events.slice(4)).toEqual(['on all']);
  await end('on all');
  expect(events.slice(5)).toEqual(['late on b']);
  for (const name of ['late on b', 'elsewhere']) await end(name);
  await Promise.all(calls);
});
