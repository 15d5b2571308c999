/*
 * Checks against a stubbed cloud service which results `fetchHostAvatar` keeps and which it
 * requests again.
 */
import { expect, it } from 'vitest';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { fetchHostAvatar } from './host-avatar';

/** Creates a response whose `Blob` comes from jsdom, because jsdom's `FileReader` rejects the one from Node.js. */
const picture = (type: string) =>
  Object.assign(createServiceResponse({}), { blob: async () => new Blob(['ab'], { type }) });

// Four calls meet three answers. The 500 rejects and the HTML gives null, and neither is kept. The
// last two calls share one request for the image, so three requests are expected. 'YWI=' is 'ab'
// in Base64.
it('the avatar of a chat’s host is requested once for all rows, and again after a failure', async () => {
  const answers = [createServiceResponse({}, 500), picture('text/html'), picture('image/png')];
  const { lines } = stubCloudService(() => answers.shift());
  const fetchAvatar = (viewer = 'me') =>
    fetchHostAvatar('c 1', 'host', 'https://example.com/a', viewer);
  await expect(fetchAvatar()).rejects.toThrow();
  expect(await fetchAvatar()).toBeNull();
  const loaded = await Promise.all([fetchAvatar(), fetchAvatar()]);
  expect(loaded).toEqual(['data:image/png;base64,YWI=', 'data:image/png;base64,YWI=']);
  expect(lines()).toEqual(Array(3).fill('GET /chat/conversations/c%201/host-avatar'));
});
