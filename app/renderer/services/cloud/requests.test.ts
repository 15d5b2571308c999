import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { offlineReadCache } from '../session/read-store';
import type { ActorCommand } from './actors/actor-records';
import { cloudApi } from './cloud-api';
import { reply, type SentRequest, stubService } from './service-fixture';

afterEach(() => vi.unstubAllGlobals());

describe('a new project', () => {
  const PROJECT = { id: 'proj_0123456789ab', name: 'Till', shareable: 'true' };

  it.each([
    [
      'when the service knows it',
      { project_origin: true },
      { name: 'Till', project_origin: 'new' },
    ],
    ['not when it says no', { project_origin: 'yes' }, { name: 'Till' }],
    ['not when it is too old to say', reply({}, 405), { name: 'Till' }],
  ])('tells its origin %s', async (_case, capabilities, body) => {
    const { sent } = stubService(({ path }) =>
      path === '/projects/capabilities' ? capabilities : PROJECT,
    );
    const project = await cloudApi.createProject({ name: 'Till', project_origin: 'new' });
    expect(sent.at(-1)?.body).toEqual(body);
    expect(project).toMatchObject({ project_origin: 'imported', shareable: false });
  });

  it('asks for nothing when it has no origin', async () => {
    const { lines } = stubService(() => PROJECT);
    await cloudApi.createProject({ name: 'Till' });
    expect(lines()).toEqual(['POST /projects']);
  });
});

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
])('%s', async (ask, path) => {
  const { sent } = stubService(() => ({}));
  await ask();
  expect(sent.map((request) => request.path)).toEqual([path]);
});

describe('archived conversations', () => {
  const page = (path: string, length: number, total: number) => {
    const offset = Number(new URLSearchParams(path.split('?')[1]).get('offset'));
    const count = Math.max(0, Math.min(100, length - offset));
    return {
      total,
      conversations: Array.from({ length: count }, (_, index) => ({ id: `c${offset + index}` })),
    };
  };

  it('come page by page', async () => {
    stubService(({ path }) => page(path, 250, 250));
    const loaded: number[] = [];
    const found = await cloudApi.listArchivedConversations((progress) =>
      loaded.push(progress.loaded),
    );
    expect(loaded).toEqual([100, 200, 250]);
    expect(found).toHaveLength(250);
  });

  it('are asked for again when some have gone meanwhile', async () => {
    stubService(({ path }) => page(path, 100, 150));
    await expect(cloudApi.listArchivedConversations()).rejects.toThrow(
      'Archived chats changed while loading. Please try again.',
    );
  });

  it('are told by no saved copy, from before some of them were archived', async () => {
    const copy = vi
      .spyOn(offlineReadCache, 'read')
      .mockResolvedValue(JSON.stringify(page('', 0, 0)));
    onTestFinished(() => copy.mockRestore());
    stubService(() => reply({}, 503));
    await expect(cloudApi.listArchivedConversations()).rejects.toThrow();
  });
});

it('asks for the state of many conversations at once, each of them once', async () => {
  const { sent } = stubService(({ body }) => ({
    statuses: Object.fromEntries(
      (body as { conversation_ids: string[] }).conversation_ids.map((id) => [
        id,
        { running: false, actor_revision: 1 },
      ]),
    ),
  }));
  const ids = Array.from({ length: 250 }, (_, index) => `c${index % 220}`);
  expect(Object.keys(await cloudApi.getActorStatuses(ids))).toHaveLength(220);
  const sizes = sent.map(({ body }) => (body as { conversation_ids: string[] }).conversation_ids);
  expect(sizes.map(({ length }) => length)).toEqual([100, 100, 20]);
  expect(await cloudApi.getActorStatuses([])).toEqual({});
  expect(sent).toHaveLength(3);
});

it('invites with a key of its own each time, and without an empty message', async () => {
  const { sent } = stubService(() => ({}));
  await cloudApi.sendInvitationNotifications('c', ['ada@example.org'], '  ');
  await cloudApi.resendInvitationNotification('c', 'n');
  expect(sent[0]?.body).toEqual({ emails: ['ada@example.org'] });
  const keys = sent.map(({ headers }) => headers.get('Idempotency-Key'));
  expect(keys).toEqual([
    expect.stringMatching(/^invite-email:[0-9a-f-]{36}$/),
    expect.stringMatching(/^resend-invite-email:[0-9a-f-]{36}$/),
  ]);
});

describe('a refusal', () => {
  const REFUSED = { detail: 'In the service’s words' };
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
  ])('%i of %s', async (status, ask, message) => {
    stubService(() => reply(REFUSED, status));
    await expect(ask()).rejects.toThrow(message);
  });
});

it('sends a prompt with what is known about it, and nothing else', async () => {
  const stored = { command: { command_id: 'm' }, actor_sequence: 4, user_message_id: 'u' };
  const { sent } = stubService(() => ({ duplicate: false, stored }));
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
