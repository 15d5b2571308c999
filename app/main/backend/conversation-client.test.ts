import { afterEach, expect, it, vi } from 'vitest';
import { createConversationClient } from './conversation-client';

afterEach(() => vi.restoreAllMocks());

function answering(body: string, init: ResponseInit) {
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(body, init));
  const calls = createConversationClient({
    apiBaseUrl: 'https://cloud.test/',
    getAccessToken: () => 'token',
    fetchImpl,
  });
  return { calls, fetchImpl };
}

it("reading a conversation from the cloud service returns null if it doesn't exist there", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { calls, fetchImpl } = answering('{"id":"a/b"}', { status: 200 });
  expect(await calls.fetchConversationForPromptContext('a/b')).toEqual({ id: 'a/b' });
  expect(fetchImpl).toHaveBeenCalledWith(
    'https://cloud.test/chat/conversations/a%2Fb',
    expect.objectContaining({ headers: { Authorization: 'Bearer token' } }),
  );
  const absent = answering('', { status: 404 });
  expect(await absent.calls.fetchConversationForPromptContext('a')).toBeNull();
});

it.each([
  ['{"detail":"Not yours."}', 'Forbidden', 'Not yours.'],
  ['{"detail":{},"error":{"message":"Too long."}}', 'Bad', 'Too long.'],
  ['no JSON', 'Bad Gateway', 'Bad Gateway'],
  ['null', '', 'Failed to persist conversation git metadata'],
])(
  'a rejected update of a conversation fails with the reason from the response %s',
  async (body, statusText, message) => {
    const { calls } = answering(body, { status: 502, statusText });
    await expect(calls.updateConversationGitMetadata('a', { metadata: {} })).rejects.toThrow(
      message,
    );
  },
);
