import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { BROWSER_WORKSPACE_IPC } from '../../../features/browser-workspace/contract/browser-workspace';
import { OpenDrafts } from '../../composer/settings/open-drafts';
import {
  readCachedConversation,
  storeConversationMetadata,
} from '../../conversation/records/conversation-metadata';
import { ACTION_SNACKBAR_EVENT, type ActionSnackbarDetail } from '../../services/action-snackbar';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import { reply, type SentRequest, stubService } from '../../services/cloud/service-fixture';
import { keptTexts } from '../../services/kept-texts/texts-of-account';
import { draftSessionProjectId } from '../../services/navigation/chat-session-key';
import { currentRoutePath, navigateTo } from '../../services/navigation/route-history';
import { readSelectedProjectId } from '../../services/navigation/selected-project';
import { readWorkspaceTabs } from '../../services/navigation/workspace-tabs';
import { onChatLeft } from '../../services/placement/left-here';
import { authSession } from '../../services/session/auth-session';
import { stubBridge } from '../../services/session/session-fixture';
import { waitingAlerts } from '../../services/show-alert';
import { createAccessReconciliation } from './access-reconciliation';
import { createConversationActions } from './conversation-actions';
import { ProjectConversationMemory } from './project-conversation-memory';
import { SelectionOwner } from './selection-owner';
import { WorkspaceTabsOwner } from './workspace-tabs-owner';

const project = (id: string, facts: Partial<Project> = {}): Project => ({
  id,
  name: id.toUpperCase(),
  shareable: false,
  project_origin: 'new',
  foundation_exception: null,
  ...facts,
});
const chat = (id: string, project_id: string | null): Conversation => ({
  id,
  title: id,
  project_id,
  status: 'active',
  updated_at: '2026-01-01',
});
/** What the service says of a chat that is no longer there for somebody. */
const revoked = (conversationId: string, accessRole = 'collaborator') => ({
  conversationId,
  projectId: 'b',
  accessRole,
  action: 'revoked',
});
const [a, b] = [project('a'), project('b')];
const [inA, inB] = [chat('in-a', 'a'), chat('in-b', 'b')];

let client: QueryClient;
let owner: SelectionOwner;
let stopFollowing: () => void;
const confirm = vi.fn(async (_question: string, _label: string) => true);
const alert = vi.fn();
const invalidateSidebar = vi.fn();

const start = (userId = 'u1') => {
  client = new QueryClient();
  owner = new SelectionOwner(userId);
  stopFollowing = owner.followAddress();
  const memory = new ProjectConversationMemory();
  return createConversationActions({ client, owner, memory, confirm, alert, invalidateSidebar });
};
const place = () => {
  const { project: selected, conversationId } = owner.current;
  return `${selected?.id ?? '–'} ${conversationId ?? '–'} ${currentRoutePath()}`;
};

const go = async (steps: number) => {
  const arrival = new Promise((resolve) =>
    window.addEventListener('popstate', resolve, { once: true }),
  );
  window.history.go(steps);
  await arrival;
};

beforeEach(() => {
  localStorage.clear();
  window.history.replaceState(null, '', '/');
  for (const level of ['warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => {
  stopFollowing();
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

describe('moving between projects and chats', () => {
  it('comes back to the chat that was last open in a project', () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    expect(place()).toBe('a in-a /chat/in-a');
    actions.restoreProjectConversation(b);
    expect(place()).toBe('b – /');
    actions.restoreProjectConversation(a);
    expect(place()).toBe('a in-a /chat/in-a');
    actions.restoreProjectConversation(a);
    expect(place()).toBe('a – /');
    expect(readSelectedProjectId()).toBe('a');
  });

  it('never remembers for a project the chat of another one', () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inB);
    actions.restoreProjectConversation(project('c'));
    actions.restoreProjectConversation(a);
    expect(place()).toBe('a – /');
  });

  it('starts no chat where a member has neither files nor a host', () => {
    const actions = start();
    actions.startConversation(project('m', { access_role: 'member' }));
    expect(place()).toBe('– – /');
  });

  it('stays in the project with a new chat, also while that of the open one is still looked for', () => {
    const actions = start();
    actions.selectProject(a);
    navigateTo('/chat/in-a');
    actions.startConversation(null);
    expect(place()).toBe('a – /');
  });

  it('goes back past a chat that is gone, and forward again', async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectConversation(chat('gone', 'a'));
    actions.selectConversation(inB);
    await go(-1);
    actions.dropConversation('gone');
    expect(place()).toBe('a – /');
    await go(-1);
    expect(place()).toBe('a in-a /chat/in-a');
    await go(2);
    expect(place()).toBe('a in-b /chat/in-b');
  });

  it('goes from one project’s new chat to that of another without taking its page along', async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectProject(b);
    await go(-2);
    expect(place()).toBe('a – /');
    expect(draftSessionProjectId(owner.current.sessionKey)).toBe('a');
  });

  it('goes back and forward into the project of each new chat, but into none that is gone', async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectProject(b);
    await go(-1);
    expect(place()).toBe('a in-a /chat/in-a');
    await go(1);
    expect(place()).toBe('b – /');
    await go(-1);
    owner.keepProjects([a]);
    await go(1);
    expect(place()).toBe('a – /');
  });

  it('forgets the project of a place that was used again without one', async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectProject(b);
    await go(-1);
    actions.selectProject(null);
    actions.selectConversation(chat('alone', null));
    await go(-1);
    expect(place()).toBe('– – /');
  });

  it('opens again where the user was', () => {
    stubBridge();
    start().selectConversation(inA);
    stopFollowing();
    window.history.replaceState(null, '', '/');
    start();
    expect(place()).toBe('– in-a /chat/in-a');
  });

  it('follows an address that changes before the first screen is drawn', () => {
    const early = new SelectionOwner('u1');
    navigateTo('/chat/in-b');
    stopFollowing = early.followAddress();
    expect(early.current.conversationId).toBe('in-b');
  });

  it.each([
    ['the same account', 'u1', '/settings', null, '/settings'],
    ['another account', 'u2', '/settings', null, '/'],
    ['another account that was invited', 'u2', '/invite/t', null, '/invite/t'],
    ['another account that follows a link', 'u2', '/settings', '/chat/c', '/chat/c'],
  ])('begins for %s at the right place', (_, userId, left, link, expected) => {
    start();
    navigateTo(left);
    stopFollowing();
    if (link) navigateTo(link);
    start(userId);
    expect(currentRoutePath()).toBe(expected);
    expect(owner.getHistoryControls().canNavigateBack).toBe(expected !== '/');
  });
});

describe('the open chat', () => {
  it('is removed only when the user agrees and the service does it', async () => {
    let refuses = true;
    stubService(({ path }: SentRequest) => {
      if (path.endsWith('/status')) return reply({}, 404);
      return refuses ? reply({ detail: 'Not now' }, 500) : inA;
    });
    const actions = start();
    actions.selectConversation(inA);
    confirm.mockResolvedValueOnce(false);
    await actions.deleteActiveConversation();
    expect(confirm.mock.lastCall?.[0].split('\n')[0]).toBe('Remove chat?');
    await actions.deleteActiveConversation();
    expect(place()).toBe('– in-a /chat/in-a');
    refuses = false;
    await actions.deleteActiveConversation();
    expect(place()).toBe('– – /');
    expect(readCachedConversation(client, 'in-a')).toBeNull();
  });

  it('is archived without a question, but can be taken back, and says why it stays', async () => {
    let answer: () => unknown = () => reply({ detail: 'Not now' }, 409);
    stubService(() => answer());
    const messages: ActionSnackbarDetail[] = [];
    const note = ({ detail }: { detail: ActionSnackbarDetail }) => void messages.push(detail);
    window.addEventListener(ACTION_SNACKBAR_EVENT, note);
    const actions = start();
    actions.selectConversation(inA);
    // A second press finds nothing on the screen yet.
    await Promise.all([actions.archiveActiveConversation(), actions.archiveActiveConversation()]);
    expect(messages).toHaveLength(1);
    messages[0]?.onAutoClose?.();
    await vi.waitFor(() => expect(waitingAlerts.getSnapshot()).toEqual(['Not now']));
    expect(place()).toBe('– in-a /chat/in-a');

    const left = vi.fn();
    const stop = onChatLeft(left);
    answer = () => inA;
    await actions.archiveActiveConversation();
    messages[1]?.onAutoClose?.();
    await vi.waitFor(() => expect(place()).toBe('– – /'));
    expect(left.mock.calls).toEqual([['in-a']]);
    stop();
    expect(confirm).not.toHaveBeenCalled();
    window.removeEventListener(ACTION_SNACKBAR_EVENT, note);
  });

  it('gets its old title back when the service refuses the new one, and says why', async () => {
    stubService(() => reply({ detail: 'Too long' }, 400));
    const actions = start();
    actions.selectConversation(inA);
    await actions.renameActiveConversation('New');
    expect(alert).toHaveBeenCalledWith('Too long');
    expect(readCachedConversation(client, 'in-a')?.title).toBe('in-a');
  });
});

describe('losing access', () => {
  let told: (string | null)[];
  beforeEach(() => {
    told = [];
  });
  const openDrafts = () => new OpenDrafts(authSession.getState().user?.id ?? null);
  const reconcile = (drafts = openDrafts()) =>
    createAccessReconciliation({
      client,
      owner,
      drafts,
      invalidateSidebar,
      refreshCollaborators() {},
      tell: (message) => told.push(message),
    });

  it.each([
    ['taken', 403, '– – /', ['You no longer have access to A.']],
    ['there', 200, 'a in-a /chat/in-a', []],
    ['not to be asked for', 500, 'a in-a /chat/in-a', []],
  ])('of a project: it is %s', async (_, status, expected, words) => {
    stubService(() => reply({}, status));
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    await reconcile().projectAccessChanged({ projectId: 'a', action: 'revoked' });
    expect(place()).toBe(expected);
    expect(told).toEqual(words);
  });

  it('keeps no picture of a lost project’s chats for who goes back to them', async () => {
    stubService(() => reply({}, 403));
    const actions = start();
    actions.selectConversation(inA);
    actions.selectConversation(inB);
    await reconcile().projectAccessChanged({ projectId: 'a', action: 'revoked' });
    expect(readCachedConversation(client, 'in-a')).toBeNull();
    expect(readCachedConversation(client, 'in-b')).toEqual(inB);
  });

  it('says of a chat that could not be read only what is certain', () => {
    start().selectConversation(chat('strange', 'a'));
    reconcile().conversationUnreadable('strange', 'Not found');
    expect(told).toEqual(['This chat doesn’t exist, or you don’t have access to it.']);
  });

  it('takes what a guest was writing in a deleted chat to a new one, and nothing of an own chat', async () => {
    stubService(({ path }: SentRequest) => reply({}, path.includes('/late') ? 404 : 200));
    const actions = start();
    actions.selectConversation({ ...inA, access_role: 'host' });
    actions.selectConversation({ ...inB, access_role: 'collaborator' });
    // He has a new chat open by then.
    actions.startConversation(b);
    const drafts = openDrafts();
    const newChat = vi.fn();
    drafts.subscribe(newChat);
    const { conversationAccessChanged } = reconcile(drafts);
    for (const conversationId of ['in-a', 'in-b']) {
      keptTexts().write('draft', `chat:${conversationId}`, 'Half a thought');
      conversationAccessChanged(revoked(conversationId));
    }
    expect(keptTexts().list('draft')).toEqual([['b:new-conversation', 'Half a thought']]);
    expect(newChat).toHaveBeenCalled();

    // Of those that he has not opened since the start, only the service can tell.
    for (const [conversationId, role] of [
      ['old', 'collaborator'],
      ['old-own', 'host'],
    ] as const) {
      keptTexts().write('draft', `chat:${conversationId}`, 'Older');
      conversationAccessChanged(revoked(conversationId, role));
    }
    expect(keptTexts().list('draft')).toEqual([['b:new-conversation', 'Older\n\nHalf a thought']]);

    // He was away when it was deleted, or had closed the application.
    actions.selectProject(b);
    actions.selectConversation({ ...chat('late', 'b'), access_role: 'collaborator' });
    keptTexts().write('draft', 'chat:late', 'and');
    await reconcile().reconcileRequired();
    keptTexts().write('draft', 'chat:later', 'more');
    reconcile().conversationUnreadable('later', 'Not found');
    expect(keptTexts().list('draft')).toEqual([
      ['b:new-conversation', 'more\n\nand\n\nOlder\n\nHalf a thought'],
    ]);
  });

  it('leaves the keyboard to whoever writes in another chat than the one that is gone', () => {
    const actions = start();
    actions.selectConversation({ ...inA, access_role: 'collaborator' });
    actions.selectConversation(inB);
    document.body.innerHTML = '<div class="prompt-markdown"><textarea></textarea></div>';
    const field = document.querySelector('textarea');
    field?.focus();
    const { conversationAccessChanged } = reconcile();
    conversationAccessChanged(revoked('in-a'));
    expect(document.activeElement).toBe(field);
    conversationAccessChanged(revoked('in-b'));
    expect(document.activeElement).toBe(document.body);
  });

  it('says nothing of a project that the user has left himself', async () => {
    stubService(() => reply({}, 403));
    start().selectProject(a);
    const { projectAccessChanged } = reconcile();
    const revoked = { projectId: 'a', action: 'revoked' };
    await Promise.all([projectAccessChanged(revoked), projectAccessChanged(revoked, true)]);
    expect([place(), told]).toEqual(['– – /', []]);
  });

  it('leaves nothing that the user has left by now', async () => {
    const answers: ((response: Response) => void)[] = [];
    stubService(() => new Promise<Response>((resolve) => answers.push(resolve)));
    const actions = start();
    actions.selectConversation(inA);
    const reconciled = reconcile().reconcileRequired();
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    actions.selectConversation(inB);
    for (const end of answers) end(reply({}, 404));
    await reconciled;
    expect(place()).toBe('– in-b /chat/in-b');
    expect(readCachedConversation(client, 'in-a')).toBeNull();
  });

  it.each([
    ['the project', 403, ['A']],
    ['the chat alone', 200, ['“away”']],
  ])('of %s is told also when it was missed', async (_, projectStatus, lost) => {
    stubService(({ path }: SentRequest) =>
      reply({}, path.includes('/projects/') ? projectStatus : 403),
    );
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(chat('away', 'a'));
    await reconcile().reconcileRequired();
    expect(owner.current.conversationId).toBeNull();
    expect(told).toEqual(lost.map((name) => `You no longer have access to ${name}.`));
  });

  it('says of what is the user’s own that it was removed, as nobody else could', async () => {
    stubService(() => reply({}, 403));
    const actions = start();
    actions.selectProject({ ...a, access_role: 'owner' });
    const { conversationAccessChanged, projectAccessChanged } = reconcile();
    actions.selectConversation({ ...chat('own', 'a'), access_role: 'host' });
    conversationAccessChanged(revoked('own'));
    await projectAccessChanged({ projectId: 'a', action: 'revoked' });
    expect(told).toEqual(['“own”', 'A'].map((name) => `${name} was removed on another computer.`));
  });

  it('of a chat closes it at once, and a late record does not bring it back', async () => {
    start().selectConversation(chat('lost', 'a'));
    reconcile().conversationAccessChanged(revoked('lost'));
    expect(place()).toBe('– – /');
    expect(told).toHaveLength(1);
  });

  it('ends what runs here for a chat that was archived or deleted elsewhere', async () => {
    const { sent } = stubBridge();
    start();
    const { conversationAccessChanged, conversationUpdated } = reconcile();
    await conversationUpdated({ conversationId: 'open', title: null, isArchived: false });
    await conversationUpdated({ conversationId: 'put away', title: null, isArchived: true });
    conversationAccessChanged(revoked('deleted'));
    expect(sent.map(({ channel, args }) => [channel, ...args])).toEqual([
      ['browserWorkspace:restConversation', 'put away'],
      ['browserWorkspace:teardownConversation', 'deleted'],
    ]);
  });

  it('knows at once that the chat on the screen was archived elsewhere, or brought back', async () => {
    stubBridge();
    start().selectConversation(inA);
    const { conversationUpdated } = reconcile();
    for (const [isArchived, status] of [
      [true, 'archived'],
      [null, 'archived'],
      [false, 'active'],
    ] as const) {
      await conversationUpdated({ conversationId: 'in-a', title: 'A', isArchived });
      expect(readCachedConversation(client, 'in-a')).toMatchObject({ title: 'A', status });
    }
  });

  it('reads the open chat anew when others have changed something in it besides its title', async () => {
    const reads: string[] = [];
    stubService(({ path }) => {
      reads.push(path);
      return { ...inA, permission_mode: 'ask_first' };
    });
    start().selectConversation(inA);
    storeConversationMetadata(client, inB);
    const { conversationUpdated } = reconcile();
    const told = { conversationId: 'in-a', title: 'Renamed', isArchived: null };
    await conversationUpdated(told);
    await conversationUpdated({ ...told, conversationId: 'in-b', title: 'in-b' });
    expect(reads).toEqual([]);
    await conversationUpdated(told);
    expect(readCachedConversation(client, 'in-a')).toMatchObject({ permission_mode: 'ask_first' });
  });

  it('ends that also where the news of it were missed', async () => {
    const { bridge } = stubService(({ path }) =>
      path.endsWith('/gone') ? reply({}, 404) : { status: path.split('/').at(-1) },
    );
    const { listBusyConversations, restConversation } = BROWSER_WORKSPACE_IPC;
    const conversationIds = ['active', 'archived', 'long archived', 'gone'];
    bridge.answer(listBusyConversations, () => ({ success: true, conversationIds }));
    start();
    const { conversationUpdated, reconcileRequired } = reconcile();
    // What runs there now was started since.
    const known = { conversationId: 'long archived', title: null, isArchived: true };
    await conversationUpdated(known);
    await conversationUpdated({ ...known, title: 'Renamed', isArchived: null });
    await reconcileRequired();
    const rested = () =>
      bridge.sent.flatMap(({ channel, args }) => (channel === restConversation.name ? args : []));
    await vi.waitFor(() => expect(rested()).toEqual(['long archived', 'archived', 'gone']));
  });

  it('says nothing of a project that the user deletes himself', async () => {
    start().selectProject(project('own'));
    const { projectAccessChanged } = reconcile();
    let lost = Promise.resolve();
    stubService(({ method }) => {
      if (method !== 'DELETE') return reply({}, 403);
      lost = projectAccessChanged({ projectId: 'own', action: 'revoked' });
      return reply({});
    });
    await cloudApi.deleteProject('own');
    await lost;
    expect([place(), told]).toEqual(['– – /', []]);
  });

  it('says nothing of a chat that the user deletes himself', async () => {
    const actions = start();
    actions.selectConversation(inB);
    const { conversationAccessChanged } = reconcile();
    stubService(({ method }) => {
      // It tells before it answers.
      if (method === 'DELETE') {
        conversationAccessChanged(revoked('in-b'));
      }
      return reply({});
    });
    await actions.deleteActiveConversation();
    expect([place(), told]).toEqual(['– – /', []]);
  });
});

describe('the projects’ tabs', () => {
  const KEY = 'vostrel.workspace-tabs.v1';
  const save = (...ids: string[]) =>
    localStorage.setItem(
      KEY,
      JSON.stringify({
        tabs: ids.map((projectId) => ({ projectId, conversationId: null })),
        activeTabId: `project:${ids[0]}`,
      }),
    );
  const open = () => {
    const actions = start();
    return new WorkspaceTabsOwner(client, owner, actions);
  };
  const labels = (tabs: WorkspaceTabsOwner) => tabs.getTabs().tabs.map(({ label }) => label);

  it('come back at the next start, also after one without the service', async () => {
    save('a', 'b', 'gone');
    let status = 500;
    stubService(({ path }: SentRequest) => {
      const id = /projects\/(\w+)/.exec(path)?.[1] ?? '';
      return id === 'gone' ? reply({}, 404) : reply(project(id), status);
    });
    const first = open();
    await first.restore();
    expect(labels(first)).toEqual([]);
    first.reorderTabs([]);
    stopFollowing();
    status = 200;
    const second = open();
    await second.restore();
    expect(labels(second)).toEqual(['A', 'B']);
    expect(second.getTabs().activeTabId).toBe('project:a');
    expect(readWorkspaceTabs(localStorage)?.tabs).toHaveLength(2);
  });

  it('keep their order where only some of their projects could be read', async () => {
    save('a', 'b', 'c');
    stubService(({ path }: SentRequest) => {
      const id = /projects\/(\w+)/.exec(path)?.[1] ?? '';
      return reply(project(id), id === 'b' ? 200 : 500);
    });
    const tabs = open();
    await tabs.restore();
    expect(labels(tabs)).toEqual(['B']);
    const saved = readWorkspaceTabs(localStorage)?.tabs ?? [];
    expect(saved.map(({ projectId }) => projectId)).toEqual(['a', 'b', 'c']);

    tabs.projectsChanged([project('c'), b, a]);
    expect([labels(tabs), tabs.getTabs().activeTabId]).toEqual([['A', 'B', 'C'], 'project:a']);
    tabs.closeTab('project:c');
    expect(readWorkspaceTabs(localStorage)?.tabs).toHaveLength(2);
  });

  it('open a project beside the one that the user is in, and close back to it', () => {
    const tabs = open();
    tabs.openProjectTab(a);
    tabs.openProjectTab(b);
    expect(labels(tabs)).toEqual(['A', 'B']);
    expect(place()).toBe('a – /');
    tabs.selectTab('project:b');
    storeConversationMetadata(client, inB);
    navigateTo('/chat/in-b');
    tabs.recordConversation('b', 'in-b');
    tabs.selectTab('project:a');
    expect(place()).toBe('a – /');
    tabs.selectTab('project:b');
    expect(place()).toBe('b in-b /chat/in-b');
    tabs.closeTab('project:b');
    expect(place()).toBe('a – /');
  });

  it('go with a project that the user has no more, and lead to the next one', () => {
    const tabs = open();
    tabs.openProjectTab(a);
    tabs.openProjectTab(b);
    tabs.selectTab('project:b');
    tabs.projectsChanged([a]);
    expect(labels(tabs)).toEqual(['A', 'B']);
    tabs.projectsChanged([a, b]);
    tabs.projectsChanged([a]);
    expect([labels(tabs), place()]).toEqual([['A'], 'a – /']);
  });

  it.each([
    ['the settings', 'b – /settings', () => navigateTo('/settings')],
    [
      'a chat of another project',
      'b in-c /chat/in-c',
      (actions: ReturnType<typeof start>) => actions.selectConversation(chat('in-c', 'c')),
    ],
  ])('go with such a project, and leave the user in %s', (_, expected, goElsewhere) => {
    const actions = start();
    const tabs = new WorkspaceTabsOwner(client, owner, actions);
    tabs.openProjectTab(a);
    tabs.openProjectTab(b);
    tabs.selectTab('project:b');
    tabs.projectsChanged([a, b]);
    goElsewhere(actions);
    tabs.projectsChanged([a]);
    expect([labels(tabs), place()]).toEqual([['A'], expected]);
  });
});
