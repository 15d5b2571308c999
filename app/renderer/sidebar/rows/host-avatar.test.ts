import { expect, it } from 'vitest';
import { reply, stubService } from '../../services/cloud/service-fixture';
import { fetchHostAvatar } from './host-avatar';

/** The page's own kind of file, which alone it can read. */
const picture = (type: string) =>
  Object.assign(reply({}), { blob: async () => new Blob(['ab'], { type }) });

it('asks once for the picture of a host, and again after an answer that is none', async () => {
  const answers = [reply({}, 500), picture('text/html'), picture('image/png')];
  const { lines } = stubService(() => answers.shift());
  const ask = (viewer = 'me') => fetchHostAvatar('c 1', 'host', 'https://example.com/a', viewer);
  await expect(ask()).rejects.toThrow();
  expect(await ask()).toBeNull();
  const loaded = await Promise.all([ask(), ask()]);
  expect(loaded).toEqual(['data:image/png;base64,YWI=', 'data:image/png;base64,YWI=']);
  expect(lines()).toEqual(Array(3).fill('GET /chat/conversations/c%201/host-avatar'));
});
