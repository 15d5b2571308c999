/*
 * Tests grouping, restoring and refreshing archived chats with spies in place of the cloud
 * requests. Realtime events are emitted on the actual channel object, so the tests cover how
 * `ArchivedChats` reacts to them while it is open and after it was left. Stores that a test leaves
 * open are closed when it finishes, because that channel is shared between the tests.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { ArchivedChats } from './archived-chats';
import { groupArchivedChats } from './archived-groups';

/**
 * An archived chat of the user's own without a project, unless `more` says otherwise.
 */
const chat = (id: string, more: Partial<Conversation> = {}): Conversation => ({
  id,
  title: id,
  project_id: null,
  status: 'archived',
  ...more,
});
/**
 * The cast lets these projects leave out the properties that the tests don't need.
 */
const projects = [
  { id: 'shop', name: 'Shop' },
  { id: 'blog', name: 'Blog' },
] as never[];
const onRestored = vi.fn();

beforeEach(() => {
  vi.restoreAllMocks();
  // This function is shared by the tests, so calls counted in an earlier one have to be forgotten.
  onRestored.mockClear();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(cloudApi, 'listProjects').mockResolvedValue(projects);
});

it('groups chats by project name, and puts those without a project last', () => {
  const theirs = chat('3', { project_id: 'shop', access_role: 'collaborator' });
  const groups = groupArchivedChats(
    [chat('1'), chat('2', { project_id: 'shop' }), theirs, chat('4', { project_id: 'gone' })],
    projects,
  );
  // Shop counts two chats but only one restorable one, as the other belongs to someone else. The
  // project “gone” isn't in the list of projects, so its chat gets a substitute name. The chat
  // without a project comes last although it was passed first.
  expect(
    groups.map(({ name, chats, restorableChats: ownChats }) => [
      name,
      chats.length,
      ownChats.length,
    ]),
  ).toEqual([
    ['Shop', 2, 1],
    ['Unavailable project', 1, 1],
    ['No project', 1, 1],
  ]);
});

it('unarchives at most four chats at a time, and keeps those that can’t be unarchived', async () => {
  const chats = ['1', '2', '3', '4', '5', '6'].map((id) => chat(id));
  const theirs = chat('theirs', { access_role: 'collaborator' });
  // Never unarchived below, yet missing from the final list, because chats of subagents aren't
  // shown.
  const agents = chat('agents', { lineage: { relationship: 'subagent' } });
  const list = vi.spyOn(cloudApi, 'listArchivedConversations');
  list.mockResolvedValue([...chats, theirs, agents]);
  let running = 0;
  let most = 0;
  const update = vi.spyOn(cloudApi, 'updateConversation').mockImplementation(async (id) => {
    // Counts the call before comparing, so `most` ends up as the largest number of updates running
    // at once.
    most = Math.max(most, ++running);
    // Stays pending for a moment, so that all updates allowed to run side by side have started
    // before the first one ends.
    await new Promise((resolve) => setTimeout(resolve));
    running--;
    if (id === '5') throw new Error('Not now');
    const change = { conversationId: id, title: id, isArchived: false };
    // Reports the change as an event before the request returns. The archive listens to these
    // events and must not load the list again for each of its own changes.
    userRealtimeChannel.emit('conversationUpdated', change);
    return chat(id);
  });
  const archive = new ArchivedChats(onRestored);
  const leave = archive.open();
  await archive.restoreArchivedChats(chats);
  expect(update, 'before the list is whole').not.toHaveBeenCalled();
  await vi.waitFor(() => expect(archive.getSnapshot().reading).toBe('complete'));

  const restoring = archive.restoreArchivedChats([...chats, theirs]);
  // A second request during the first must have no effect. Otherwise, there would be more than six
  // updates.
  void archive.restoreArchivedChats(chats);
  // Leaving and reopening the section in the middle of restoring must not lose the result.
  leave();
  onTestFinished(archive.open());
  // Forgets the requests made so far, including any from reopening, so that the check below covers
  // only those caused by unarchiving.
  list.mockClear();
  await restoring;
  expect(list, 'for each of them').not.toHaveBeenCalled();
  // Seven chats were passed, but the collaborator's chat is skipped. Chat 5 counts as an update
  // although it fails, which leaves five for the notice.
  expect([update.mock.calls.length, most]).toEqual([6, 4]);
  expect(onRestored).toHaveBeenCalledOnce();
  const { conversations, restoreNotice, restoreError } = archive.getSnapshot();
  expect(conversations.map(({ id }) => id)).toEqual(['5', 'theirs']);
  expect(restoreNotice).toBe('5 chats unarchived.');
  expect(restoreError).toBe('1 chat could not be unarchived. Please try again.');
});

it('reopening the archived chats ignores the response to an earlier request', async () => {
  let answer = (_chats: Conversation[]) => {};
  const list = vi.spyOn(cloudApi, 'listArchivedConversations');
  // The first request stays open until the test calls `answer`, which by then is the function that
  // resolves it.
  list.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
  const archive = new ArchivedChats(onRestored);
  // Opens the archive and leaves it at once, while its request is still pending.
  archive.open()();
  list.mockResolvedValueOnce([chat('new')]);
  onTestFinished(archive.open());
  // The outdated response arrives after the second request has been made, and must neither replace
  // its chats nor be added to them.
  answer([chat('old')]);
  await vi.waitFor(() => expect(archive.getSnapshot().reading).toBe('complete'));
  expect(archive.getSnapshot().conversations.map(({ id }) => id)).toEqual(['new']);
});

it('the open list of archived chats is updated when another chat is archived', async () => {
  const list = vi.spyOn(cloudApi, 'listArchivedConversations').mockResolvedValue([chat('1')]);
  const archive = new ArchivedChats(onRestored);
  const leave = archive.open();
  const shown = () => archive.getSnapshot().conversations.map(({ id }) => id);
  await vi.waitFor(() => expect(archive.getSnapshot().reading).toBe('complete'));

  const tell = (conversationId: string) =>
    userRealtimeChannel.emit('conversationUpdated', {
      conversationId,
      title: null,
      isArchived: true,
    });
  // The first reload finds only chat 2. Chat 3 can therefore appear only if the second event leads
  // to a request of its own, even when it arrives during the first reload.
  list.mockResolvedValueOnce([chat('1'), chat('2')]);
  list.mockResolvedValue([chat('1'), chat('2'), chat('3')]);
  tell('2');
  tell('3');
  await vi.waitFor(() => expect(shown()).toEqual(['1', '2', '3']));

  leave();
  list.mockClear();
  // After leaving, an event must no longer cause a request.
  tell('4');
  expect(list).not.toHaveBeenCalled();
});
