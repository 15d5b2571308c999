/*
 * Sends a request through a `ChannelLink` whose handler fails with `ENOSPC`, and checks the
 * message that the page gets back.
 */
import { expect, it, vi } from 'vitest';
import { DISK_FULL } from '../../shared/ipc-failure';
import { ChannelLink, type ChannelLinkOptions } from './channel-link';

it('a request that fails because the disk is full sends the page an understandable error message', async () => {
  const deliver = vi.fn(() => true);
  const refusal = Object.assign(new Error('ENOSPC: no space left on device, write'), {
    code: 'ENOSPC',
  });
  const channels = { request: () => Promise.reject(refusal) };
  // Has just the options that this path uses, hence the cast below.
  const options = { channels, sender: vi.fn(), deliver };
  const link = new ChannelLink(options as unknown as ChannelLinkOptions);
  const args = { value: [] };
  link.receive(JSON.stringify({ kind: 'request', id: 7, channel: 'keys:save', args }));
  const failure = JSON.stringify({ kind: 'failure', id: 7, message: DISK_FULL });
  // `receive` returns before the rejected request has been turned into a failure, so the test has
  // to wait. The id 7 ties the failure to its request.
  await vi.waitFor(() => expect(deliver).toHaveBeenCalledWith(failure));
});
