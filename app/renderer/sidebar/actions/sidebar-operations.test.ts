import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, it, vi } from 'vitest';
import { notePrompt } from '../../conversation/sending/sent-prompts';
import { runtimeHandoffClient } from '../../handoff/runtime-handoff-client';
import { ACTION_SNACKBAR_EVENT, type ActionSnackbarDetail } from '../../services/action-snackbar';
import { cloudApi } from '../../services/cloud/cloud-api';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { ChatApiError } from '../../services/cloud/errors/chat-api-error';
import { useIsLeaving } from '../../services/leaving-rows';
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
  activeConversationId: () => 'c1',
  activeProjectId: () => 'p',
  onDeleteConversation: vi.fn(),
  onSelectProject: vi.fn(),
  onProjectKept: vi.fn(),
};
const operations = createSidebarOperations(inputs);
const notFound = () => new ChatApiError('Not found', { status: 404 });

let snackbar: ActionSnackbarDetail | null = null;
const offered: ActionSnackbarDetail[] = [];
window.addEventListener(ACTION_SNACKBAR_EVENT, ({ detail }) => {
  snackbar = detail;
  offered.push(detail);
});
const letItClose = async () => {
  for (const { onAutoClose } of offered.splice(0)) onAutoClose?.();
  await vi.waitFor(() => {});
  await new Promise((resolve) => setTimeout(resolve));
};

beforeEach(() => {
  for (const { onUndo } of offered.splice(0)) onUndo();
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
  vi.spyOn(cloudApi, 'listProjects').mockResolvedValue([]);
  vi.spyOn(deploymentsApi, 'list').mockResolvedValue([{ status: 'live' } as never]);
});

it('asks before it removes a chat, and then waits whether it is taken back', async () => {
  inputs.confirm.mockResolvedValueOnce(false);
  const rows = renderHook(() => ['c1', 'c2'].map(useIsLeaving));
  await operations.removeChat(chats[0] as never);
  expect(snackbar).toBeNull();

  await operations.removeChat(chats[0] as never);
  expect(inputs.confirm.mock.lastCall?.[0]).not.toContain('undone');
  // It is on its way already.
  await operations.removeChat(chats[0] as never);
  expect(inputs.confirm).toHaveBeenCalledTimes(2);
  rows.rerender();
  expect(rows.result.current).toEqual([true, false]);
  act(() => void snackbar?.onUndo());
  expect(rows.result.current).toEqual([false, false]);
  await letItClose();
  expect(cloudApi.deleteConversation).not.toHaveBeenCalled();

  // One that is not open is forgotten, too.
  await operations.removeChat(chats[1] as never);
  expect(snackbar).toMatchObject({ message: 'Removing chat “Two”…' });
  await letItClose();
  expect(cloudApi.deleteConversation).toHaveBeenCalledExactlyOnceWith('c2');
  rows.rerender();
  expect(rows.result.current).toEqual([false, false]);
  expect(inputs.onDeleteConversation).toHaveBeenCalledWith('c2');
});

it('keeps chats and projects in which work begins before they are removed', async () => {
  const statuses = vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  vi.spyOn(cloudApi, 'listDelegations').mockResolvedValue({ delegations: [] } as never);
  await operations.removeChat(chats[0] as never);
  statuses.mockResolvedValue({ c1: { running: true } } as never);
  await letItClose();
  statuses.mockResolvedValue({});
  await operations.removeProject(project);
  sidebar.listAllProjectConversations.mockResolvedValueOnce([...chats, { id: 'new' } as never]);
  await letItClose();
  expect(cloudApi.deleteConversation).not.toHaveBeenCalled();
  expect(waitingAlerts.getSnapshot()).toEqual([
    expect.stringContaining('“One” stays'),
    expect.stringContaining('“Shop” stays'),
  ]);
  statuses.mockRestore();
});

it('keeps a chat to which a prompt was sent before it is removed, whatever was known to end', async () => {
  const statuses = vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  vi.spyOn(cloudApi, 'listDelegations').mockResolvedValue({ delegations: [] } as never);
  for (const running of [false, true]) {
    statuses.mockResolvedValue({ c1: { running } } as never);
    await operations.removeChat(chats[0] as never);
    notePrompt('c1');
    // It has been answered by now.
    statuses.mockResolvedValue({});
    await letItClose();
    expect(waitingAlerts.getSnapshot()).toEqual([expect.stringContaining('“One” stays')]);
    waitingAlerts.publish([]);
  }
  expect(cloudApi.deleteConversation).not.toHaveBeenCalled();
  statuses.mockRestore();
});

it('asks once, however often it is pressed while it looks', async () => {
  inputs.confirm.mockResolvedValue(false);
  const press = () => [operations.removeProject(project), operations.removeChat(chats[0] as never)];
  await Promise.all([...press(), ...press()]);
  expect(inputs.confirm).toHaveBeenCalledTimes(2);
  await Promise.all(press());
  expect(inputs.confirm).toHaveBeenCalledTimes(4);
  inputs.confirm.mockResolvedValue(true);
});

it('lets a chat go that another computer has deleted first', async () => {
  for (const request of [cloudApi.deleteConversation, cloudApi.updateConversation]) {
    vi.mocked(request).mockRejectedValue(notFound());
  }
  await operations.removeChat(chats[0] as never);
  await operations.archiveChat(chats[1] as never);
  await letItClose();
  const gone = sidebar.removeConversationFromSidebar.mock.calls.flat();
  expect(new Set(gone)).toEqual(new Set(chats));
  expect(waitingAlerts.getSnapshot()).toEqual([]);
});

it('keeps a chat in which an agent begins to work before it is archived', async () => {
  const statuses = vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  vi.spyOn(cloudApi, 'listDelegations').mockResolvedValue({ delegations: [] } as never);
  await operations.archiveChat(chats[0] as never);
  statuses.mockResolvedValue({ c1: { running: true } } as never);
  await letItClose();
  expect(cloudApi.updateConversation).not.toHaveBeenCalled();
  expect(waitingAlerts.getSnapshot()).toEqual([expect.stringContaining('“One” stays')]);
  statuses.mockResolvedValue({});
  await operations.archiveProjectChats(project);
  statuses.mockImplementation(async ([id]) => ({ c1: { running: id === 'c1' } }) as never);
  await letItClose();
  expect(vi.mocked(cloudApi.updateConversation).mock.calls.map(([id]) => id)).toEqual(['c2']);
  vi.mocked(cloudApi.updateConversation).mockClear();

  // Its user knows already what ends.
  await operations.archiveChat(chats[0] as never);
  await letItClose();
  expect(inputs.confirm).toHaveBeenCalledOnce();
  expect(cloudApi.updateConversation).toHaveBeenCalledOnce();
  statuses.mockRestore();
});

it('removes a project that is gone in part, and lists what is left when it can’t', async () => {
  vi.mocked(cloudApi.deleteConversation).mockRejectedValue(notFound());
  vi.mocked(cloudApi.deleteProject).mockImplementation(async () => {
    expect(inputs.onSelectProject).toHaveBeenCalledWith(null);
    throw notFound();
  });
  await operations.removeProject(project);
  expect(inputs.confirm.mock.calls[0]?.[0]).toMatch(
    /^Remove project "Shop"\?\n.* permanently delete 2 chats in it\. Its published app will be deleted, .* cannot be recovered\.$/,
  );
  await letItClose();
  expect(sidebar.removeProjectFromSidebar).toHaveBeenCalledWith('p');
  expect(sidebar.refreshSidebar).toHaveBeenCalledWith(['q']);
  expect(inputs.onSelectProject).toHaveBeenCalledWith(null);
  expect(inputs.onProjectKept).not.toHaveBeenCalled();

  sidebar.removeProjectFromSidebar.mockClear();
  vi.mocked(cloudApi.listProjects).mockResolvedValue([project]);
  await operations.removeProject(project);
  await letItClose();
  expect(sidebar.removeProjectFromSidebar).not.toHaveBeenCalled();
  expect(sidebar.refreshConversationGroup).toHaveBeenCalledWith('p');
  expect(inputs.onProjectKept).toHaveBeenCalledWith(project);
  expect(waitingAlerts.getSnapshot()).toEqual(['Not found']);
});

it('names the work of each chat that is not merged before their project is removed or left', async () => {
  vi.spyOn(cloudApi, 'getConversation').mockImplementation(async (id) => {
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
    'Some work isn’t merged yet, and will stay where it is:',
    '“Two”: 2 commits in /c2',
    expect.stringContaining('permanently delete 2 chats'),
  ]);

  // What others host is not his.
  const theirs = { id: 'c2', project_id: 's', access_role: 'collaborator' } as never;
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

it('says that what runs will be stopped before it removes a chat or a project', async () => {
  vi.spyOn(cloudApi, 'getActorStatuses').mockResolvedValue({});
  vi.spyOn(cloudApi, 'listDelegations').mockImplementation(
    async (id) => ({ delegations: id === 'c1' ? [{ status: 'queued' }] : [] }) as never,
  );
  await operations.removeChat(chats[0] as never);
  await operations.removeChat(chats[1] as never);
  await operations.removeProject(project);
  const questions = inputs.confirm.mock.calls.map(([question]) => question);
  expect(questions.map((text) => text.includes('will be stopped'))).toEqual([true, false, true]);
});

it('asks before it archives so many chats that it can’t look at each', async () => {
  const many = Array.from({ length: 21 }, (_, index) => ({ id: `c${index}`, project_id: 'p' }));
  sidebar.listAllProjectConversations.mockResolvedValueOnce(many as never[]);
  const look = vi.spyOn(cloudApi, 'listDelegations');
  inputs.confirm.mockResolvedValueOnce(false);
  await operations.archiveProjectChats(project);
  expect(inputs.confirm.mock.calls[0]?.[0]).toContain('Archive 21 chats?');
  expect([snackbar, look.mock.calls]).toEqual([null, []]);
});

it('leaves connections to whatever else the window asks while many chats go', async () => {
  const many = Array.from({ length: 21 }, (_, index) => ({ id: `c${index}`, project_id: 'p' }));
  sidebar.listAllProjectConversations.mockResolvedValue(many as never[]);
  const requests = [cloudApi.updateConversation, cloudApi.deleteConversation];
  for (const request of requests) vi.mocked(request).mockReturnValue(new Promise<never>(() => {}));
  // It never ends.
  await operations.removeProject({ id: 'endless', name: 'Endless', access_role: 'owner' } as never);
  await operations.archiveProjectChats(project);
  await letItClose();
  await vi.waitFor(() => expect(cloudApi.deleteConversation).toHaveBeenCalled());
  for (const request of requests) expect(vi.mocked(request).mock.calls.length).toBeLessThan(6);
  sidebar.listAllProjectConversations.mockResolvedValue(chats);
});

it('ends every removal before it lists what is left, and leaves a chat that is gone', async () => {
  let removeLast = () => {};
  vi.mocked(cloudApi.deleteConversation).mockImplementation((id) =>
    id === 'c1'
      ? new Promise((resolve) => {
          removeLast = () => resolve({} as never);
        })
      : Promise.reject(new Error('Busy.')),
  );
  await operations.removeProject(project);
  void letItClose();
  await vi.waitFor(() => expect(cloudApi.deleteConversation).toHaveBeenCalledTimes(2));
  await new Promise((resolve) => setTimeout(resolve));
  expect(sidebar.refreshConversationGroup).not.toHaveBeenCalled();
  removeLast();
  await vi.waitFor(() => expect(sidebar.refreshConversationGroup).toHaveBeenCalledWith('p'));
  expect(inputs.onDeleteConversation).toHaveBeenCalledWith('c1');
  expect(cloudApi.deleteProject).not.toHaveBeenCalled();
  expect(waitingAlerts.getSnapshot()).toEqual(['Busy.']);
});

it('ends the browsers beside the chats first, and keeps a project whose browser goes on', async () => {
  const teardownConversation = vi.fn(async () => Promise.reject(new Error('Gone.')));
  const teardownProject = vi.fn(async () => ({ success: false }));
  vi.stubGlobal('DesktopBridge', {
    onBeforeClose: () => () => {},
    browserWorkspace: { teardownConversation, teardownProject },
  });
  await operations.removeChat(chats[0] as never);
  await letItClose();
  expect(teardownConversation).toHaveBeenCalledWith('c1');
  expect(inputs.onDeleteConversation).toHaveBeenCalledWith('c1');
  await operations.removeProject(project);
  await letItClose();
  expect(cloudApi.deleteConversation).toHaveBeenCalledTimes(1);
  expect(waitingAlerts.getSnapshot()).toEqual(['Failed to stop the project preview.']);
});

it('asks once before it leaves a project, and then waits whether that is taken back', async () => {
  await operations.leaveProject(project);
  expect(inputs.confirm).not.toHaveBeenCalled();
  inputs.confirm.mockResolvedValueOnce(false);
  await operations.leaveProject(shared);
  expect(cloudApi.leaveProject).not.toHaveBeenCalled();

  await operations.leaveProject(shared);
  snackbar?.onUndo();
  await letItClose();
  expect(cloudApi.leaveProject).not.toHaveBeenCalled();

  vi.stubGlobal('DesktopBridge', {
    onBeforeClose: () => () => {},
    disconnectProject: async () => ({ success: false, error: 'Busy' }),
  });
  const news = new Promise((resolve) =>
    window.addEventListener('vostrel:project-left', resolve, { once: true }),
  );
  // The host has just removed him.
  vi.mocked(cloudApi.leaveProject).mockRejectedValueOnce(notFound());
  await Promise.all([operations.leaveProject(shared), operations.leaveProject(shared)]);
  expect(inputs.confirm).toHaveBeenCalledTimes(3);
  expect(snackbar).toMatchObject({ message: 'Leaving project “Theirs”…' });
  await letItClose();
  expect(cloudApi.leaveProject).toHaveBeenCalledExactlyOnceWith('s');
  expect(sidebar.removeProjectFromSidebar).toHaveBeenCalledWith('s');
  expect(await news).toMatchObject({ detail: { projectId: 's' } });
  expect(waitingAlerts.getSnapshot()[0]).toMatch(/Local cleanup is pending/);
});

it('removes no chat whose machine in the cloud is not known of', async () => {
  vi.mocked(runtimeHandoffClient.getStatus).mockRejectedValue(new Error('No answer.'));
  await operations.removeChat(chats[0] as never);
  expect(waitingAlerts.getSnapshot()).toEqual(['No answer.']);
  expect(snackbar).toBeNull();
});

it('archives those chats of a project that the user hosts, and says so where there are none', async () => {
  const theirs = { id: 'c3', project_id: 's', access_role: 'collaborator' } as never;
  sidebar.listAllProjectConversations.mockResolvedValueOnce([theirs]);
  await operations.archiveProjectChats(shared);
  expect(snackbar).toBeNull();
  expect(waitingAlerts.getSnapshot()).toEqual([expect.stringContaining('Only the host')]);

  sidebar.listAllProjectConversations.mockResolvedValueOnce([theirs, ...chats]);
  await operations.archiveProjectChats(shared);
  expect(snackbar).toMatchObject({ message: 'Archiving 2 chats of Theirs…' });
  await letItClose();
  expect(vi.mocked(cloudApi.updateConversation).mock.calls.map(([id]) => id)).toEqual(['c1', 'c2']);
});
