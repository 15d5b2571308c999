/*
 * Checks over HTTP how the address of a host's avatar follows account changes, and which pictures
 * are refused. The host changes the account, while the guest reads the resulting address from the
 * conversation, as another participant would see it. Both tests share one service and the same two
 * accounts.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestService, type TestCaller, type TestService } from '../test-service';

let service: TestService;
let host: TestCaller;
let guest: TestCaller;

beforeAll(async () => {
  service = await startTestService();
  host = await service.signIn('host');
  guest = await service.signIn('collaborator');
});
afterAll(() => service.close());

it('the address of a host’s avatar changes only if the picture changes', async () => {
  const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
  await host.json('POST', `/chat/conversations/${id}/invite-allowlist`, {
    emails: ['collaborator@vostrel.localhost'],
  });
  // Each change stays on the account for the next call, so the order of the expectations matters.
  // The name "Jo" has to be set while the first picture is still in place.
  const addressAfter = async (change: Record<string, unknown>) => {
    await host.json('PATCH', '/auth/me', change);
    const chat = await guest.json<{ host_profile: { avatar_url: string | null } }>(
      'GET',
      `/chat/conversations/${id}`,
    );
    return chat.host_profile.avatar_url;
  };
  const picture = (data: string) => `data:image/png;base64,${data}`;
  expect(await addressAfter({ profession: 'Baker' })).toBeNull();
  const first = await addressAfter({ avatar_url: picture('AAAA') });
  expect(first).toContain(host.id);
  expect(await addressAfter({ display_name: 'Jo' })).toBe(first);
  expect(await addressAfter({ avatar_url: picture('BBBB') })).not.toBe(first);
  expect(await addressAfter({ avatar_url: null })).toBeNull();
});

it('a file that cannot be used as an avatar is refused with the reason', async () => {
  // These 500,000 Base64 characters are well formed and stand for 375,000 bytes, so only the size
  // speaks against this picture.
  const tooLarge = `data:image/png;base64,${'A'.repeat(500_000)}`;
  for (const avatar_url of ['data:text/plain;base64,AAAA', tooLarge]) {
    const answer = await host.request('PATCH', '/auth/me', { avatar_url });
    expect(answer.status).toBe(422);
    expect(await answer.json()).toMatchObject({
      error: { message: expect.stringMatching(/^This file can’t be your profile picture/) },
    });
  }
});
