/*
 * Exercises the sidebar operations against stubbed cloud calls, a fake sidebar and a confirm mock
 * that agrees by default. A test starts an operation, which leaves a snackbar event in
 * `snackbars`; then it either calls `onUndo` or uses `closeSnackbars` to let the waiting work run.
 * State that changes between those two moments imitates work that begins during the undo period.
 * The tests share one `operations` object and the same mocks, so `beforeEach` undoes leftovers and
 * sets the default answers again.
 */
import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';
import { incrementSentPromptCount } from '../../conversation/sending/sent-prompts';
import { runtimeHandoffClient } from '../../handoff/runtime-handoff-client';
import { ACTION_SNACKBAR_EVENT, type ActionSnackbarDetail } from '../../services/action-snackbar';
import { cloudApi } from '../../services/cloud/cloud-api';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { ChatApiError } from '../../services/cloud/errors/chat-api-error';
import { useIsChatOrProjectBeingRemoved } from '../../services/pending-removals';
import { waitingAlerts } from '../../services/show-alert';
import { createSidebarOperations } from './sidebar-operations';

const chats = [
  { id: 'c1', title: 'One', project_id: 'p' },
  { id: 'c2', title: 'Two', project_id: 'p' },
] as never[];
const project = { id: 'p', name: 'Shop', access_role: 'owner' } as never;
const shared = { id: 's', name: 'Theirs', access_role: 'member' } as never;
const sidebar = {
  expandedProjectIds: ['p', 'q'],
  loadedConversations: [],
  listAllProjectConversations: vi.fn(async () => chats),
  removeConversationFromSidebar: vi.fn(),
  removeProjectFromSidebar: vi.fn(),
  refreshConversationGroup: vi.fn(async () => {}),
  refreshSidebar: vi.fn(async () => {}),
};
const inputs = {
  sidebar: () => sidebar as never,
  confirm: vi.fn(async (_message: string, _label: string) => true),
  // Chat c1 and project p count as open in all tests, so operations on them must also close their
  // page.
  activeConversationId: () => 'c1',
  activeProjectId: () => 'p',
  onDeleteConversation: vi.fn(),
  onSelectProject: vi.fn(),
  onProjectKept: vi.fn(),
};
/**
 * Its sets of running removals and departures live as long as this object, so an operation that
 * never ends in one test would block the same id in later ones.
 */
const operations = createSidebarOperations(inputs);
const notFound = () => new ChatApiError('Not found', { status: 404 });

let snackbar: ActionSnackbarDetail | null = null;
const snackbars: ActionSnackbarDetail[] = [];
window.addEventListener(ACTION_SNACKBAR_EVENT, ({ detail }) => {
  snackbar = detail;
  snackbars.push(detail);
});
/**
 * Lets the undo period end for the recorded snackbars. `splice(0)` empties the list first, so that
 * neither a second call nor `beforeEach` handles the same snackbar again. The final timer lets
 * pending promise callbacks run before the test continues.
 */
const closeSnackbars = async () => {
  for (const { onAutoClose } of snackbars.splice(0)) onAutoClose?.();
  await vi.waitFor(() => {});
  await new Promise((resolve) => setTimeout(resolve));
};

beforeEach(() => {
  // Undoing what an earlier test left open releases the ids that the shared operations still hold.
  for (const { onUndo } of snackbars.splice(0)) onUndo();
  vi.unstubAllGlobals();
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  snackbar = null;
  waitingAlerts.publish([]);
  vi.spyOn(runtimeHandoffClient, 'getStatus').mockResolvedValue(null);
  vi.spyOn(cloudApi, 'deleteConversation').mockResolvedValue(undefined as never);
  vi.spyOn(cloudApi, 'updateConversation').mockResolvedValue(undefined as never);
  vi.spyOn(cloudApi, 'deleteProject').mockResolvedValue(undefined as never);
  vi.spyOn(cloudApi, 'leaveProject').mockResolvedValue(undefined as never);
  // An empty list means that the user no longer has access to any project, so a “not found” answer
  // to deleting or leaving counts as success.
  vi.spyOn(cloudApi, 'listProjects').mockResolvedValue([]);
  vi.spyOn(deploymentsApi, 'list').mockResolvedValue([{ status: 'live' } as never]);
});

it('removeChat asks first, and deletes the chat only if the user doesn’t undo it', async () => {
  // A refusal must release the chat's id, or the next call would be ignored.
  inputs.confirm.mockResolvedValueOnce(false);
  const rows = renderHook(() => ['c1', 'c2'].map(useIsChatOrProjectBeingRemoved));
  await operations.removeChat(chats[0] as never);
  expect(snackbar).toBeNull();

  await operations.removeChat(chats[0] as never);
  expect(inputs.confirm.mock.lastCall?.[0]).not.toContain('undone');
  // Removing the same chat again must have no effect, because its removal is already in progress.
  await operations.removeChat(chats[0] as never);
  expect(inputs.confirm).toHaveBeenCalledTimes(2);
  rows.rerender();
  // The entries follow the order c1, c2, so only the first one is true while c1 waits for its
  // removal.
  expect(rows.result.current).toEqual([true, false]);
  act(() => void snackbar?.onUndo());
  expect(rows.result.current).toEqual([false, false]);
  // The undone snackbar is still recorded, so its auto-close handler runs too and must not delete
  // the chat.
  await closeSnackbars();
  expect(cloudApi.deleteConversation).not.toHaveBeenCalled();

  await operations.removeChat(chats[1] as never);
  expect(snackbar).toMatchObject({ message: 'Removing chat “Two”…' });
  await closeSnackbars();
  expect(cloudApi.deleteConversation).toHaveBeenCalledExactlyOnceWith('c2');
  rows.rerender();
  expect(rows.result.current).toEqual([false, false]);
  expect(inputs.onDeleteConversation).toHaveBeenCalledWith('c2');
});

it('removeChat and removeProject delete nothing if new work starts after the user has confirmed', async () => {
  const statuses = vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  vi.spyOn(cloudApi, 'listDelegations').mockResolvedValue({ delegations: [] } as never);
  await operations.removeChat(chats[0] as never);
  // The agent starts after the question was built, so the user was not warned about it and the
  // chat must stay.
  statuses.mockResolvedValue({ c1: { running: true } } as never);
  await closeSnackbars();
  statuses.mockResolvedValue({});
  await operations.removeProject(project);
  // `removeProject` has already listed the chats once for its question. This answer is used by the
  // second listing, just before the deletion, where the unknown chat counts as new work although
  // no agent runs.
  sidebar.listAllProjectConversations.mockResolvedValueOnce([...chats, { id: 'new' } as never]);
  await closeSnackbars();
  expect(cloudApi.deleteConversation).not.toHaveBeenCalled();
  expect(waitingAlerts.getSnapshot()).toEqual([
    expect.stringContaining('“One” wasn’t removed'),
    expect.stringContaining('“Shop” wasn’t removed'),
  ]);
  statuses.mockRestore();
});

it('removeChat keeps the chat if the user sends a prompt after confirming its deletion', async () => {
  const statuses = vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  vi.spyOn(cloudApi, 'listDelegations').mockResolvedValue({ delegations: [] } as never);
  // The first round starts with an idle chat, the second with a running agent that the question
  // already mentions. The statuses are cleared before the snackbar closes, so only the changed
  // prompt count can keep the chat.
  for (const running of [false, true]) {
    statuses.mockResolvedValue({ c1: { running } } as never);
    await operations.removeChat(chats[0] as never);
    incrementSentPromptCount('c1');
    statuses.mockResolvedValue({});
    await closeSnackbars();
    expect(waitingAlerts.getSnapshot()).toEqual([expect.stringContaining('“One” wasn’t removed')]);
    waitingAlerts.publish([]);
  }
  expect(cloudApi.deleteConversation).not.toHaveBeenCalled();
  statuses.mockRestore();
});

it('removeProject and removeChat ask only once if the user clicks repeatedly', async () => {
  inputs.confirm.mockResolvedValue(false);
  const press = () => [operations.removeProject(project), operations.removeChat(chats[0] as never)];
  // Four calls concern only two ids, p and c1, so two questions appear. After both are refused,
  // the ids are free and the next pair asks again, which makes four.
  await Promise.all([...press(), ...press()]);
  expect(inputs.confirm).toHaveBeenCalledTimes(2);
  await Promise.all(press());
  expect(inputs.confirm).toHaveBeenCalledTimes(4);
  // `vi.clearAllMocks` forgets calls but not this implementation, so the default answer is put
  // back for later tests.
  inputs.confirm.mockResolvedValue(true);
});

it('removeChat and archiveChat succeed if another computer has already deleted the chat', async () => {
  for (const request of [cloudApi.deleteConversation, cloudApi.updateConversation]) {
    vi.mocked(request).mockRejectedValue(notFound());
  }
  await operations.removeChat(chats[0] as never);
  await operations.archiveChat(chats[1] as never);
  await closeSnackbars();
  const gone = sidebar.removeConversationFromSidebar.mock.calls.flat();
  expect(new Set(gone)).toEqual(new Set(chats));
  expect(waitingAlerts.getSnapshot()).toEqual([]);
});

it('archiveChat keeps the chat if an agent starts to work while the user can still undo it', async () => {
  const statuses = vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  vi.spyOn(cloudApi, 'listDelegations').mockResolvedValue({ delegations: [] } as never);
  await operations.archiveChat(chats[0] as never);
  statuses.mockResolvedValue({ c1: { running: true } } as never);
  await closeSnackbars();
  expect(cloudApi.updateConversation).not.toHaveBeenCalled();
  expect(waitingAlerts.getSnapshot()).toEqual([expect.stringContaining('“One” wasn’t archived')]);
  statuses.mockResolvedValue({});
  await operations.archiveProjectChats(project);
  // Reports an agent only when c1 is asked about, so the project's two chats are judged
  // separately: c1 stays and c2 is archived.
  statuses.mockImplementation(async ([id]) => ({ c1: { running: id === 'c1' } }) as never);
  await closeSnackbars();
  expect(vi.mocked(cloudApi.updateConversation).mock.calls.map(([id]) => id)).toEqual(['c2']);
  vi.mocked(cloudApi.updateConversation).mockClear();

  // The user has already confirmed that running work will be stopped, so the chat is archived even though an agent is
  // working.
  await operations.archiveChat(chats[0] as never);
  await closeSnackbars();
  // The single question belongs to the last call. The earlier ones found no running agent, so they
  // went ahead without asking.
  expect(inputs.confirm).toHaveBeenCalledOnce();
  expect(cloudApi.updateConversation).toHaveBeenCalledOnce();
  statuses.mockRestore();
});

it('removeProject succeeds if the project and its chats are already deleted', async () => {
  vi.mocked(cloudApi.deleteConversation).mockRejectedValue(notFound());
  // The assertion inside the stub checks the order: the open project must be closed before its
  // deletion is requested.
  vi.mocked(cloudApi.deleteProject).mockImplementation(async () => {
    expect(inputs.onSelectProject).toHaveBeenCalledWith(null);
    throw notFound();
  });
  await operations.removeProject(project);
  expect(inputs.confirm.mock.calls[0]?.[0]).toMatch(
    /^Remove project "Shop"\?\n.* permanently delete 2 chats in it\. The project’s published app will be deleted, .* cannot be recovered\.$/,
  );
  await closeSnackbars();
  expect(sidebar.removeProjectFromSidebar).toHaveBeenCalledWith('p');
  expect(sidebar.refreshSidebar).toHaveBeenCalledWith(['q']);
  expect(inputs.onSelectProject).toHaveBeenCalledWith(null);
  expect(inputs.onProjectKept).not.toHaveBeenCalled();

  sidebar.removeProjectFromSidebar.mockClear();
  // Now the project is still listed, so the same “not found” error is a real failure: the project
  // stays in the sidebar and its page can be opened again.
  vi.mocked(cloudApi.listProjects).mockResolvedValue([project]);
  await operations.removeProject(project);
  await closeSnackbars();
  expect(sidebar.removeProjectFromSidebar).not.toHaveBeenCalled();
  expect(sidebar.refreshConversationGroup).toHaveBeenCalledWith('p');
  expect(inputs.onProjectKept).toHaveBeenCalledWith(project);
  expect(waitingAlerts.getSnapshot()).toEqual(['Not found']);

  // Without an answer about deployments, the question can only say what happens if there is an
  // app.
  vi.mocked(deploymentsApi.list).mockRejectedValueOnce(new Error('Timed out'));
  await operations.removeProject(project);
  expect(inputs.confirm.mock.lastCall?.[0]).toContain('If the project has a published app, ');
  await closeSnackbars();
});

it('the confirmation for removing or leaving a project lists the chats that have unmerged changes', async () => {
  vi.spyOn(cloudApi, 'getConversation').mockImplementation(async (id) => {
    // Each chat gets its own folder, /c1 or /c2, so that the stub below can report commits for
    // just one of them.
    const git = { mode: 'worktree', base_branch: 'main', resolved_project_path: `/${id}` };
    return { id, metadata: { git } } as never;
  });
  const work = { success: true, branch: 'idea', commitCount: 0, changedFileCount: 0 };
  const getUnmergedWork = async (folder: string) =>
    folder === '/c2' ? { ...work, commitCount: 2 } : work;
  vi.stubGlobal('DesktopBridge', { getUnmergedWork });
  inputs.confirm.mockResolvedValueOnce(false);
  await operations.removeProject(project);
  expect(inputs.confirm.mock.lastCall?.[0].split('\n')).toEqual([
    'Remove project "Shop"?',
    'These unmerged changes will be kept:',
    '“Two”: 2 commits in /c2',
    expect.stringContaining('permanently delete 2 chats'),
  ]);

  const theirs = { id: 'c2', project_id: 's', access_role: 'collaborator' } as never;
  // With the user's own chats, the question has a heading, a line on the consequences and two
  // lines about unmerged work. The other list holds c2 as somebody else's chat; its two commits
  // are left out, so two lines remain.
  for (const [listed, lines] of [
    [chats, 4],
    [[theirs], 2],
  ] as const) {
    sidebar.listAllProjectConversations.mockResolvedValueOnce([...listed]);
    inputs.confirm.mockResolvedValueOnce(false);
    await operations.leaveProject(shared);
    expect(inputs.confirm.mock.lastCall?.[0].split('\n')).toHaveLength(lines);
  }
});

it('removeChat and removeProject warn if running work will be stopped', async () => {
  vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  // A queued delegation counts as running work even though no actor status is reported. Only c1
  // has one, so the questions for c1 and for the project that contains c1 carry the warning.
  vi.spyOn(cloudApi, 'listDelegations').mockImplementation(
    async (id) => ({ delegations: id === 'c1' ? [{ status: 'queued' }] : [] }) as never,
  );
  await operations.removeChat(chats[0] as never);
  await operations.removeChat(chats[1] as never);
  await operations.removeProject(project);
  const questions = inputs.confirm.mock.calls.map(([question]) => question);
  expect(questions.map((text) => text.includes('will be stopped'))).toEqual([true, false, true]);
});

it('archiveProjectChats asks for confirmation if there are too many chats to check for running agents', async () => {
  const many = Array.from({ length: 21 }, (_, index) => ({ id: `c${index}`, project_id: 'p' }));
  sidebar.listAllProjectConversations.mockResolvedValueOnce(many as never[]);
  const look = vi.spyOn(cloudApi, 'listDelegations');
  inputs.confirm.mockResolvedValueOnce(false);
  await operations.archiveProjectChats(project);
  expect(inputs.confirm.mock.calls[0]?.[0]).toContain('Archive 21 chats?');
  expect([snackbar, look.mock.calls]).toEqual([null, []]);
});

it('removing or archiving many chats sends only a few requests at the same time', async () => {
  const many = Array.from({ length: 21 }, (_, index) => ({ id: `c${index}`, project_id: 'p' }));
  sidebar.listAllProjectConversations.mockResolvedValue(many as never[]);
  const requests = [cloudApi.updateConversation, cloudApi.deleteConversation];
  // Requests that never settle keep their place, so the number of calls shows how many run at the
  // same time. With a limit of four, only four of the 21 chats get a request.
  for (const request of requests) vi.mocked(request).mockReturnValue(new Promise<never>(() => {}));
  // This removal never finishes. Use a separate project, so that it doesn't block the removals in other tests.
  await operations.removeProject({ id: 'endless', name: 'Endless', access_role: 'owner' } as never);
  await operations.archiveProjectChats(project);
  await closeSnackbars();
  await vi.waitFor(() => expect(cloudApi.deleteConversation).toHaveBeenCalled());
  for (const request of requests) expect(vi.mocked(request).mock.calls.length).toBeLessThan(6);
  sidebar.listAllProjectConversations.mockResolvedValue(chats);
});

it('removeProject waits until all deletions have ended before it lists the chats that couldn’t be deleted', async () => {
  // Holds back the deletion of c1 while c2 fails at once, which separates the first failure from
  // the end of all deletions.
  let removeLast = () => {};
  vi.mocked(cloudApi.deleteConversation).mockImplementation((id) =>
    id === 'c1'
      ? new Promise((resolve) => {
          removeLast = () => resolve({} as never);
        })
      : Promise.reject(new Error('Busy.')),
  );
  await operations.removeProject(project);
  void closeSnackbars();
  await vi.waitFor(() => expect(cloudApi.deleteConversation).toHaveBeenCalledTimes(2));
  await new Promise((resolve) => setTimeout(resolve));
  expect(sidebar.refreshConversationGroup).not.toHaveBeenCalled();
  removeLast();
  await vi.waitFor(() => expect(sidebar.refreshConversationGroup).toHaveBeenCalledWith('p'));
  // c1 was deleted and is the open chat, so its page is closed although the project's removal
  // failed.
  expect(inputs.onDeleteConversation).toHaveBeenCalledWith('c1');
  expect(cloudApi.deleteProject).not.toHaveBeenCalled();
  expect(waitingAlerts.getSnapshot()).toEqual(['Busy.']);
});

it('removeProject first stops the project’s previews, and keeps the project if that fails', async () => {
  // A failed teardown for a single chat doesn't prevent its deletion, whereas for a project it
  // stops the removal.
  const teardownConversation = vi.fn(async () => Promise.reject(new Error('Gone.')));
  const teardownProject = vi.fn(async () => ({ success: false }));
  vi.stubGlobal('DesktopBridge', {
    onBeforeClose: () => () => {},
    browserWorkspace: { teardownConversation, teardownProject },
  });
  await operations.removeChat(chats[0] as never);
  await closeSnackbars();
  expect(teardownConversation).toHaveBeenCalledWith('c1');
  expect(inputs.onDeleteConversation).toHaveBeenCalledWith('c1');
  await operations.removeProject(project);
  await closeSnackbars();
  // The one deletion belongs to `removeChat`. Project previews are closed before the project's
  // chats are touched.
  expect(cloudApi.deleteConversation).toHaveBeenCalledTimes(1);
  expect(waitingAlerts.getSnapshot()).toEqual(['Failed to stop the project preview.']);
});

it('leaveProject asks only once, and leaves the project only if the user doesn’t undo it', async () => {
  // An owner can't leave, so the call ends without a question.
  await operations.leaveProject(project);
  expect(inputs.confirm).not.toHaveBeenCalled();
  inputs.confirm.mockResolvedValueOnce(false);
  await operations.leaveProject(shared);
  expect(cloudApi.leaveProject).not.toHaveBeenCalled();

  await operations.leaveProject(shared);
  snackbar?.onUndo();
  await closeSnackbars();
  expect(cloudApi.leaveProject).not.toHaveBeenCalled();

  vi.stubGlobal('DesktopBridge', {
    onBeforeClose: () => () => {},
    disconnectProject: async () => ({ success: false, error: 'Busy' }),
  });
  // Starts to listen before the snackbar closes, because the event is sent while the project is
  // being left.
  const announcement = new Promise((resolve) =>
    window.addEventListener('vostrel:project-left', resolve, { once: true }),
  );
  // Leaving fails with "not found", because the project's host has already removed the user.
  vi.mocked(cloudApi.leaveProject).mockRejectedValueOnce(notFound());
  await Promise.all([operations.leaveProject(shared), operations.leaveProject(shared)]);
  // One question was refused, one was accepted and then undone, and the two simultaneous calls
  // share the third.
  expect(inputs.confirm).toHaveBeenCalledTimes(3);
  expect(snackbar).toMatchObject({ message: 'Leaving project “Theirs”…' });
  await closeSnackbars();
  expect(cloudApi.leaveProject).toHaveBeenCalledExactlyOnceWith('s');
  expect(sidebar.removeProjectFromSidebar).toHaveBeenCalledWith('s');
  expect(await announcement).toMatchObject({ detail: { projectId: 's' } });
  // The failed disconnect is reported, yet the project stays removed from the sidebar.
  expect(waitingAlerts.getSnapshot()[0]).toMatch(/Local cleanup is pending/);
});

it('removeChat keeps the chat if the state of its cloud sandbox can’t be determined', async () => {
  // The failure happens while the question is being built, so no snackbar appears and nothing is
  // scheduled.
  vi.mocked(runtimeHandoffClient.getStatus).mockRejectedValue(new Error('No answer.'));
  await operations.removeChat(chats[0] as never);
  expect(waitingAlerts.getSnapshot()).toEqual(['No answer.']);
  expect(snackbar).toBeNull();
});

it('archiveProjectChats archives only the chats that the user hosts', async () => {
  const theirs = { id: 'c3', project_id: 's', access_role: 'collaborator' } as never;
  // The project has a chat, but none that the user may manage, so an explanation appears instead
  // of a silent return.
  sidebar.listAllProjectConversations.mockResolvedValueOnce([theirs]);
  await operations.archiveProjectChats(shared);
  expect(snackbar).toBeNull();
  expect(waitingAlerts.getSnapshot()).toEqual([
    expect.stringContaining('You can only archive chats that you host'),
  ]);

  sidebar.listAllProjectConversations.mockResolvedValueOnce([theirs, ...chats]);
  await operations.archiveProjectChats(shared);
  expect(snackbar).toMatchObject({ message: 'Archiving 2 chats of Theirs…' });
  await closeSnackbars();
  expect(vi.mocked(cloudApi.updateConversation).mock.calls.map(([id]) => id)).toEqual(['c1', 'c2']);
});
