/*
 * Runs the sidebar's store against a test service that is started once for all tests. Requests of
 * the store go through the stub set up in `beforeEach`, which records them in `lines`, forwards
 * them to the service and then lets `interceptRequest` delay or replace the response. The tests
 * change data directly through `host`, as another window would, or through the operations that
 * `open` returns, and then compare the lists on screen with what the service has. Because loading
 * goes on in the background, many expectations are wrapped in `vi.waitFor`.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../local/cloud/test-service';
import '../../node-timers-fixture';
import type { Project } from '../../services/cloud/projects/project';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { offlineReadCache } from '../../services/session/offline-read-store';
import { waitingAlerts } from '../../services/show-alert';
import { createSidebarStore } from './sidebar-data';

/**
 * Taken before a test installs its stub, so that the stub can still reach the test service.
 */
const realFetch = fetch;
/**
 * The service and the account are shared by all tests, so the list of projects can contain those
 * of earlier tests. Checks of a list loaded from the service therefore look for single IDs.
 */
let service: TestService;
let host: TestCaller;
/**
 * Called with the method and path of each request. The test can replace this function to delay requests or return other
 * responses.
 */
let interceptRequest: (line: string) => unknown;
let lines: string[];

beforeAll(async () => {
  service = await startTestService();
  host = await service.signIn('host');
});
afterAll(() => service.close());

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  interceptRequest = () => undefined;
  lines = [];
  stubCloudService(async ({ method, path, body }) => {
    const line = `${method} ${path.replace(service.address, '')}`;
    lines.push(line);
    const request = {
      method,
      headers: { Authorization: `Bearer ${host.token}` },
      body: body ? JSON.stringify(body) : undefined,
    };
    const sendRequest = () => realFetch(service.address + line.slice(method.length + 1), request);
    // The service handles the request before `interceptRequest` is called. A replaced response
    // therefore doesn't undo what the request stored, and a delayed one carries the data from
    // before the delay.
    const response = await sendRequest();
    return (await interceptRequest(line)) ?? response;
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

async function newProject(chats: number) {
  const project = await host.json<{ id: string }>('POST', '/projects', { name: 'shop' });
  const createdIds: string[] = [];
  for (let count = 0; count < chats; count++) {
    const body = { project_id: project.id };
    // Puts the newest chat first, which is the order in which the sidebar lists them.
    createdIds.unshift((await host.json<{ id: string }>('POST', '/chat/conversations', body)).id);
  }
  // Starts the record anew, so that a test counts only the requests made after its last call of
  // `newProject`.
  lines = [];
  return { id: project.id, chats: createdIds };
}

function open(activeProjectId: string | null) {
  const inputs = { activeProjectId, collapsedProjects: {} };
  const data = createSidebarStore(() => inputs);
  const group = (key: string) => data.sections.getSnapshot().sections[key];
  return {
    ...data.operations,
    data,
    inputs,
    group,
    idsOf: (key: string) => group(key)?.conversations.map(({ id }) => id),
    pinned: () => group('pinned')?.conversations.map(({ id }) => id),
  };
}

/** Holds the first request that matches, until the test calls `release`. */
function delayResponse(wanted: RegExp) {
  let release = () => {};
  const held = new Promise<undefined>((resolve) => {
    // The promise runs this function immediately, so the `release` returned below is already the
    // one that resolves it.
    release = () => resolve(undefined);
  });
  let isHeld = false;
  interceptRequest = (line) => {
    // Later requests pass even if they match, which lets a test complete a newer request while the
    // older one is still held.
    if (isHeld || !wanted.test(line)) return;
    isHeld = true;
    return held;
  };
  // Once `begun` resolves, the service has already produced the held response, so whatever the
  // test changes next is missing from it.
  return { release, begun: () => vi.waitFor(() => expect(isHeld).toBe(true)) };
}

it('refreshSidebar loads as many chats as the list contained before', async () => {
  const { id, chats } = await newProject(50);
  const sidebar = open(id);
  await sidebar.refreshSidebar([id]);
  expect(sidebar.idsOf(id)).toEqual(chats.slice(0, 20));
  // The two further pages bring 20 and 10 chats, which completes the 50.
  await sidebar.loadConversationGroup(id, { append: true });
  await sidebar.loadConversationGroup(id, { append: true });
  expect(sidebar.idsOf(id)).toEqual(chats);

  // Deleted behind the sidebar's back, so the list on screen still has 50 chats. The refresh gets
  // 20 and needs 49 - 20 = 29 more, which it requests as 20 and 9.
  await host.json('DELETE', `/chat/conversations/${chats[0]}`);
  lines = [];
  await sidebar.refreshSidebar([id]);
  expect(sidebar.idsOf(id)).toEqual(chats.slice(1));
  expect(lines.map((line) => /limit=\d+/.exec(line)?.[0])).toEqual([
    'limit=20',
    'limit=20',
    'limit=9',
  ]);
  expect(sidebar.group(id)).toMatchObject({ total: 49, nextCursor: null, isLoading: false });
});

it('a newly pinned chat appears in the sidebar even if the first page of pinned chats is full', async () => {
  const { id, chats } = await newProject(22);
  const [oldest, ...others] = chats.toReversed();
  const sidebar = open(id);
  const body = { pinned: true, expanded_project_ids: [], pinned_project_id: id };
  // Pins 21 chats, one more than fits on a page. The oldest chat is left out, and once it is
  // pinned too, it is found only if the sidebar loads beyond the first page.
  for (const chat of others) await host.json('PUT', `/chat/conversations/${chat}/pin`, body);
  await sidebar.refreshSidebar([id]);
  expect(sidebar.pinned()).toHaveLength(20);
  sidebar.togglePinnedConversation(String(oldest));
  await vi.waitFor(() => expect(sidebar.pinned()).toContain(oldest));
  // All 22 chats are pinned now, and pinned chats aren't listed in their project's group as well.
  expect(sidebar.idsOf(id)).toEqual([]);
});

it('togglePinnedConversation saves only the final state if the user clicks several times', async () => {
  const { id, chats } = await newProject(2);
  const chat = String(chats[0]);
  const sidebar = open(id);
  await sidebar.refreshSidebar([id]);
  const pins = () => lines.filter((line) => line.startsWith('PUT')).length;

  const first = delayResponse(/^PUT/);
  // Three clicks turn the pin on, off and on again before a request is sent, so a single PUT with
  // the final state is enough.
  for (let count = 0; count < 3; count++) sidebar.togglePinnedConversation(chat);
  await first.begun();
  first.release();
  await vi.waitFor(() => expect(sidebar.pinned()).toEqual([chat]));
  expect(pins()).toBe(1);

  const second = delayResponse(/^PUT/);
  sidebar.togglePinnedConversation(chat);
  await second.begun();
  // This click arrives while the request to unpin is held. That request can't be changed any more,
  // so a third PUT has to pin the chat again.
  sidebar.togglePinnedConversation(chat);
  second.release();
  await vi.waitFor(() => expect(pins()).toBe(3));
  await vi.waitFor(() => expect(sidebar.pinned()).toEqual([chat]));
  // Waits until the list has finished loading, because a late response could still replace the
  // pins that were correct a moment ago.
  await vi.waitFor(() => expect(sidebar.group('pinned')?.isLoading).toBe(false));
  expect(sidebar.pinned()).toEqual([chat]);
});

it('togglePinnedConversation shows the state that the service has stored if the request fails', async () => {
  const { id, chats } = await newProject(1);
  const sidebar = open(id);
  // The service has stored the pin by the time the error replaces its response. The chat must
  // therefore appear as pinned despite the failure.
  interceptRequest = (line) =>
    line.startsWith('PUT') ? createServiceResponse({ detail: 'Not now' }, 500) : undefined;
  sidebar.togglePinnedConversation(String(chats[0]));
  await vi.waitFor(() => expect(sidebar.pinned()).toEqual(chats));
  expect(sidebar.group('pinned')?.error).toBeNull();
  // The service has no such chat, so the wanted state isn't stored and the user has to be told.
  // One alert is expected in total, which means that the first failure caused none.
  sidebar.togglePinnedConversation('gone');
  await vi.waitFor(() => expect(waitingAlerts.getSnapshot()).toEqual(['Not now']));
});

it('a chat that is removed during a refresh doesn’t reappear with the response', async () => {
  const [one, other] = [await newProject(2), await newProject(1)];
  const sidebar = open(one.id);
  const late = delayResponse(/sidebar/);
  const whole = sidebar.refreshSidebar([one.id, other.id]);
  await late.begun();
  // The held response still contains this chat, since the service answered before the deletion.
  await host.json('DELETE', `/chat/conversations/${one.chats[0]}`);
  sidebar.removeConversationFromSidebar({ id: String(one.chats[0]) } as never);
  // Completes while the older response is held. When that one arrives, it must not overwrite this
  // newer list, but it still has to fill the group of the other project.
  await sidebar.refreshConversationGroup(one.id);
  late.release();
  await whole;
  expect(sidebar.idsOf(one.id)).toEqual(one.chats.slice(1));
  expect(sidebar.idsOf(other.id)).toEqual(other.chats);
});

it('refreshSidebar shows an error for each list that can’t be loaded, until a retry succeeds', async () => {
  const { id, chats } = await newProject(1);
  const sidebar = open(id);
  interceptRequest = (line) =>
    line.includes('sidebar') ? createServiceResponse({ detail: 'Not now' }, 500) : undefined;
  await sidebar.refreshSidebar([id]);
  expect(sidebar.group(id)).toMatchObject({ isLoading: false, error: 'Not now' });
  interceptRequest = () => undefined;
  // Retrying the pinned chats also has to clear the error of the project's group, which failed in
  // the same refresh.
  await sidebar.retryPinnedRead();
  expect(sidebar.group(id)).toMatchObject({ error: null, conversations: [{ id: chats[0] }] });
});

it('loadProjects keeps the listed projects if the request fails, and keeps changes that the user makes meanwhile', async () => {
  const { id } = await newProject(3);
  const { data, ...sidebar } = open(null);
  const listed = () => data.projects.getSnapshot().projects.map((project) => project.id);
  await sidebar.loadProjects();
  expect(listed()).toContain(id);
  interceptRequest = (line) =>
    line.startsWith('GET /projects') ? createServiceResponse({}, 500) : undefined;
  await sidebar.loadProjects();
  expect(data.projects.getSnapshot()).toMatchObject({ projectsLoadFailed: true, isLoading: false });
  expect(listed()).toContain(id);

  const late = delayResponse(/^GET .projects/);
  const reading = sidebar.loadProjects();
  await late.begun();
  // The service doesn't know this project, and the removal below isn't sent to it either. Both
  // survive the held response only because they were made after its request. The fresh read that
  // follows starts later than the addition, so its response decides and `accepted` disappears.
  sidebar.updateLinkedProject({ id: 'accepted', name: 'Of a friend' } as Project);
  sidebar.removeProjectFromSidebar(id);
  late.release();
  await reading;
  expect(data.projects.getSnapshot().projectsLoadFailed).toBe(false);
  expect(listed()).toContain('accepted');
  expect(listed()).not.toContain(id);
  await sidebar.loadProjects({ fresh: true });
  expect(listed()).not.toContain('accepted');

  const older = delayResponse(/^GET .projects/);
  const reads = [sidebar.loadProjects({ fresh: true })];
  await older.begun();
  // Created after the service answered the held request, so only a further read can find it. The
  // call also clears `lines`, so the count of 1 below means that both fresh calls shared one read.
  const { id: later } = await newProject(0);
  reads.push(sidebar.loadProjects({ fresh: true }), sidebar.loadProjects({ fresh: true }));
  older.release();
  await Promise.all(reads);
  expect(listed()).toContain(later);
  expect(lines.filter((line) => line.startsWith('GET /projects'))).toHaveLength(1);
});

it('the sidebar ignores outdated reports about running chats, and reloads its lists when a chat finishes', async () => {
  const { id, chats } = await newProject(2);
  const [reported, assumed] = chats.map(String) as [string, string];
  const { data, refreshSidebar } = open(id);
  // Disables the interval that checks for running chats. On a slow computer, it could fire during the test and change
  // its result.
  vi.spyOn(globalThis, 'setInterval').mockReturnValueOnce(undefined as never);
  const stop = data.follow();
  await refreshSidebar([id]);
  const tell = (running: boolean, actorRevision: number) =>
    userRealtimeChannel.emit('conversationActivityChanged', {
      conversationId: reported,
      running,
      actorRevision,
    });
  const busy = () => [reported, assumed].map((chat) => data.activity.getSnapshot()[chat]);
  tell(true, 5);
  // Revision 4 is earlier than 5, so this report must not end the chat.
  tell(false, 4);
  data.activity.setRunning(assumed, true);
  await vi.waitFor(() => expect(busy()).toEqual([true, true]));
  // Asks the service for the state of both chats. What it knows about `reported` is older than
  // revision 5, so that chat stays running. `assumed` was only marked by this window, so the
  // service's answer replaces the mark. The chat thereby counts as finished, which reloads the
  // lists.
  userRealtimeChannel.emit('reconcileRequired');
  await vi.waitFor(() => expect(busy()).toEqual([true, false]));
  await vi.waitFor(() => expect(lines.at(-1)).toContain('/chat/sidebar'));

  lines = [];
  // Sends 44 reports, with revisions 6 to 49, and each says that the chat has ended. They must
  // lead to one reload and not to 44.
  for (let revision = 6; revision < 50; revision++) tell(false, revision);
  await vi.waitFor(() => expect(busy()).toEqual([false, false]));
  await vi.waitFor(() => expect(lines).toHaveLength(1));
  expect(lines[0]).toContain('/chat/sidebar');
  stop();
});

it('loadProjects keeps a new project if the service is unreachable and the saved copy of the list is older', async () => {
  const { data, ...sidebar } = open(null);
  const saved = [{ id: 'old', name: 'Old' }];
  vi.spyOn(offlineReadCache, 'read').mockResolvedValue(JSON.stringify(saved));
  interceptRequest = () => createServiceResponse({}, 500);
  // This change gets stamp 1 and the read then starts at 1, so for a response of the service it
  // would count as known. For a saved copy the limit is 0, and 1 > 0 keeps the project.
  sidebar.updateLinkedProject({ id: 'new', name: 'New' } as Project);
  await sidebar.loadProjects({ fresh: true });
  expect(data.projects.getSnapshot().projects.map(({ id }) => id)).toEqual(['old', 'new']);
});

it('the sidebar loads its chats again automatically after it had to show a saved copy', async () => {
  const { id, chats } = await newProject(2);
  const { data, refreshSidebar, idsOf } = open(id);
  const stop = data.follow();
  const saved = {
    visible_conversation_counts: {},
    sections: [{ kind: 'project', project_id: id, items: [], total: 0, next_cursor: null }],
  };
  vi.spyOn(offlineReadCache, 'read').mockResolvedValue(JSON.stringify(saved));
  interceptRequest = () => createServiceResponse({}, 500);
  // Only timeouts are faked, so that the test can skip the delay before the next attempt.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await refreshSidebar([id]);
  // The empty list comes from the saved copy, since the service has two chats in this project.
  expect(idsOf(id)).toEqual([]);
  interceptRequest = () => undefined;
  vi.advanceTimersByTime(10_000);
  // Real timers must be back before the wait below, because the requests of the new attempt go to
  // a real service.
  vi.useRealTimers();
  await vi.waitFor(() => expect(idsOf(id)).toEqual(chats));
  stop();
});

it('the sidebar stops loading its lists again once only the list of a removed project has an error', async () => {
  const [kept, removed] = [await newProject(1), await newProject(1)];
  const { data, loadProjects, refreshSidebar, group } = open(kept.id);
  await loadProjects({ fresh: true });
  interceptRequest = () => createServiceResponse({}, 500);
  await refreshSidebar([removed.id]);
  interceptRequest = () => undefined;
  await host.json('DELETE', `/projects/${removed.id}`);
  await loadProjects({ fresh: true });
  // The error of the removed project stays in its section, although the project is no longer
  // listed. This is the state in which a further attempt would be pointless.
  expect(group(removed.id)?.error).toBeTruthy();

  // Faked only now, so that the count below covers just the timers started from here on. It has to
  // be 0 once the remaining lists have loaded, because a pending timeout would mean another
  // attempt.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const stop = data.follow();
  await refreshSidebar([kept.id]);
  expect(vi.getTimerCount()).toBe(0);
  stop();
  vi.useRealTimers();
});

it('the sidebar loads its projects and chats again automatically after an error', async () => {
  const { id, chats } = await newProject(2);
  const { data, idsOf } = open(id);
  const stop = data.follow();
  // Projects and chats are loaded separately, so both errors are checked, to show that each of
  // them leads to a new attempt and is cleared by it.
  const failures = () => [
    data.projects.getSnapshot().projectsLoadFailed,
    Boolean(data.sections.getSnapshot().sections[id]?.error),
  ];
  interceptRequest = () => createServiceResponse({}, 500);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  data.readEverything();
  await vi.waitFor(() => expect(failures()).toEqual([true, true]));
  interceptRequest = () => undefined;
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(idsOf(id)).toEqual(chats));
  expect(failures()).toEqual([false, false]);
  stop();
});
