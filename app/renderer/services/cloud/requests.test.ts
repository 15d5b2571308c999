/*
 * Tests the requests that `cloudApi` sends and how it treats the answers, without a network. Each
 * test calls `stubCloudService`, which signs a user in, replaces `fetch` and records the requests
 * in `sent`. The function passed to it plays the service: a plain value becomes a successful
 * response, and `createServiceResponse` supplies other statuses. The tests then compare the
 * recorded requests, the returned values or the errors.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { offlineReadCache } from '../session/offline-read-store';
import type { ActorCommand } from './actors/actor-records';
import { cloudApi } from './cloud-api';
import { createServiceResponse, type SentRequest, stubCloudService } from './service-fixture';

// Removes the replaced `fetch`, so that no test answers the requests of the next one.
afterEach(() => vi.unstubAllGlobals());

describe('cloudApi.createProject', () => {
  // `shareable` is a text and `project_origin` is missing, so the result must be normalized to
  // `false` and 'imported', even though the caller asked for 'new'.
  const PROJECT = { id: 'proj_0123456789ab', name: 'Till', shareable: 'true' };

  it.each([
    [
      'the origin if the service supports it',
      { project_origin: true },
      { name: 'Till', project_origin: 'new' },
    ],
    ['no origin if the service doesn’t support it', { project_origin: 'yes' }, { name: 'Till' }],
    [
      'no origin if the service is too old to report that',
      createServiceResponse({}, 405),
      { name: 'Till' },
    ],
  ])('sends %s', async (_case, capabilities, body) => {
    const { sent } = stubCloudService(({ path }) =>
      path === '/projects/capabilities' ? capabilities : PROJECT,
    );
    const project = await cloudApi.createProject({ name: 'Till', project_origin: 'new' });
    // The request for the capabilities comes first, so the last one is the POST request that
    // creates the project.
    expect(sent.at(-1)?.body).toEqual(body);
    expect(project).toMatchObject({ project_origin: 'imported', shareable: false });
  });

  it('doesn’t request the service’s capabilities if the caller sets no project_origin', async () => {
    const { lines } = stubCloudService(() => PROJECT);
    await cloudApi.createProject({ name: 'Till' });
    expect(lines()).toEqual(['POST /projects']);
  });
});

// The rows fix how empty values and lists are sent. An empty `projectId` stays as `project_id=`,
// while an empty `status` or `pinnedProjectId` is left out. A list repeats its parameter in the
// given order.
it.each([
  [
    () => cloudApi.listConversations({ projectId: '', status: '' }),
    '/chat/conversations?limit=20&offset=0&project_id=',
  ],
  [
    () => cloudApi.getSidebar({ expandedProjectIds: ['b', 'a'], pinnedProjectId: '' }),
    '/chat/sidebar?limit=20&expanded_project_id=b&expanded_project_id=a',
  ],
  [
    () => cloudApi.getActorConversationProjection('c', { limit: 5, commandIds: ['x', 'y'] }),
    '/agents/conversation-actors/c/projection?limit=5&command_ids=x&command_ids=y',
  ],
  [() => cloudApi.getActorConversationProjection('c'), '/agents/conversation-actors/c/projection'],
  [() => cloudApi.previewInvite('a/b?c'), '/chat/invite/a%2Fb%3Fc/preview'],
  [
    () => cloudApi.getManagedInferenceCredits(true).catch(() => {}),
    '/managed-inference/me/credits?force_refresh=true',
  ],
])('a request of cloudApi has the expected path and query: %s', async (sendRequest, path) => {
  const { sent } = stubCloudService(() => ({}));
  await sendRequest();
  // Compares the whole list, so an unexpected second request also fails the test.
  expect(sent.map((request) => request.path)).toEqual([path]);
});

describe('cloudApi.listArchivedConversations', () => {
  // Plays a service with pages of up to 100 chats. `length` is the number of chats it really has,
  // and `total` the number it reports. For a length of 250, offset 200 gives min(100, 50) = 50
  // chats; past the end, `Math.max` keeps the count at 0.
  const page = (path: string, length: number, total: number) => {
    const offset = Number(new URLSearchParams(path.split('?')[1]).get('offset'));
    const count = Math.max(0, Math.min(100, length - offset));
    return {
      total,
      conversations: Array.from({ length: count }, (_, index) => ({ id: `c${offset + index}` })),
    };
  };

  it('loads all pages and reports the progress', async () => {
    stubCloudService(({ path }) => page(path, 250, 250));
    const loaded: number[] = [];
    const found = await cloudApi.listArchivedConversations((progress) =>
      loaded.push(progress.loaded),
    );
    // The numbers are running totals after pages of 100, 100 and 50 chats.
    expect(loaded).toEqual([100, 200, 250]);
    expect(found).toHaveLength(250);
  });

  it('throws an error that suggests a retry if the list changes while its pages are loading', async () => {
    // The service reports 150 chats but has only 100, so the page at offset 100 is empty and the
    // total can't be reached.
    stubCloudService(({ path }) => page(path, 100, 150));
    await expect(cloudApi.listArchivedConversations()).rejects.toThrow(
      'Archived chats changed while loading. Please try again.',
    );
  });

  it('never uses a saved copy, which may lack the latest archived chats', async () => {
    // The copy is a valid, empty list. If the method used it after the 503 response, it would
    // return no chats instead of throwing an error.
    const copy = vi
      .spyOn(offlineReadCache, 'read')
      .mockResolvedValue(JSON.stringify(page('', 0, 0)));
    // `vi.unstubAllGlobals` doesn't undo spies, so this restores `read`, even if the test fails.
    onTestFinished(() => copy.mockRestore());
    stubCloudService(() => createServiceResponse({}, 503));
    await expect(cloudApi.listArchivedConversations()).rejects.toThrow();
  });
});

it('getActorStatuses requests the states of many chats in batches, without duplicates', async () => {
  const { sent } = stubCloudService(({ body }) => ({
    statuses: Object.fromEntries(
      (body as { conversation_ids: string[] }).conversation_ids.map((id) => [
        id,
        { running: false, actor_revision: 1 },
      ]),
    ),
  }));
  // The last 30 entries repeat `c0` to `c29`, which leaves 220 different IDs. They need batches of
  // 100, 100 and 20.
  const ids = Array.from({ length: 250 }, (_, index) => `c${index % 220}`);
  expect(Object.keys(await cloudApi.getActorStatuses(ids))).toHaveLength(220);
  const sizes = sent.map(({ body }) => (body as { conversation_ids: string[] }).conversation_ids);
  expect(sizes.map(({ length }) => length)).toEqual([100, 100, 20]);
  expect(await cloudApi.getActorStatuses([])).toEqual({});
  // Still three requests: the call with an empty list sent none.
  expect(sent).toHaveLength(3);
});

it('each invitation by email has an idempotency key of its own, and leaves out an empty message', async () => {
  const { sent } = stubCloudService(() => ({}));
  await cloudApi.sendInvitationNotifications('c', ['ada@example.org'], '  ');
  await cloudApi.resendInvitationNotification('c', 'n');
  expect(sent[0]?.body).toEqual({ emails: ['ada@example.org'] });
  const keys = sent.map(({ headers }) => headers.get('Idempotency-Key'));
  // The pattern expects a UUID of 36 characters after the prefix, so the tests need an environment
  // that has `crypto.randomUUID`.
  expect(keys).toEqual([
    expect.stringMatching(/^invite-email:[0-9a-f-]{36}$/),
    expect.stringMatching(/^resend-invite-email:[0-9a-f-]{36}$/),
  ]);
});

describe('a refused request', () => {
  const REFUSED = { detail: 'In the service’s words' };
  // The service sends the same `detail` each time, so the rows show who chooses the message. A 404
  // for an invitation and both search errors replace it, a 500 for an invitation passes it on, and
  // `updateProject` ignores it. The last message has no status text because the stubbed response
  // has none.
  it.each([
    [
      404,
      () => cloudApi.acceptProjectInvitation('i'),
      'This invitation is no longer available. Your project list has been refreshed.',
    ],
    [500, () => cloudApi.acceptProjectInvitation('i'), REFUSED.detail],
    [422, () => cloudApi.searchConversations({ query: 'a' }), 'Use 2–256 characters to search.'],
    [
      503,
      () => cloudApi.searchConversations({ query: 'ab' }),
      'Conversation search is unavailable. Please try again.',
    ],
    [500, () => cloudApi.updateProject('p', {}), 'Failed to update project'],
  ])(
    'with status %i throws an error with the right message: %s',
    async (status, sendRequest, message) => {
      stubCloudService(() => createServiceResponse(REFUSED, status));
      await expect(sendRequest()).rejects.toThrow(message);
    },
  );
});

it('submitCollaboratorPrompt returns the IDs that the service has assigned to the prompt', async () => {
  // The service nests the command's ID and calls the message's ID `user_message_id`. The result is
  // flat, names it `message_id`, and has null for the assistant's message, which is missing here.
  const stored = { command: { command_id: 'm' }, actor_sequence: 4, user_message_id: 'u' };
  const { sent } = stubCloudService(() => ({ duplicate: false, stored }));
  const command: ActorCommand = {
    command_id: 'm',
    conversation_id: 'c',
    kind: 'send',
    author_id: 'ada',
    content: 'Hello',
    metadata: { attachment_filenames: ['a'], retry_of_command_id: 'l' },
  };
  const accepted = await cloudApi.submitCollaboratorPrompt(command);
  expect(accepted).toEqual({
    status: 'accepted',
    command_id: 'm',
    actor_sequence: 4,
    message_id: 'u',
    assistant_message_id: null,
  });
  expect((sent[0] as SentRequest).body).toEqual({ command });
});
