/*
 * Tests the selection store, the chat actions, the handlers for lost access and the project tabs
 * together, with real browser history and local storage and a stubbed cloud service. `start` puts
 * a new query client and store into variables that `place` and `reconcile` read, so it has to run
 * before them. Most tests perform user actions or deliver service events, and then compare the
 * selection and the address as one string from `place`. The address that the store module
 * remembers outlives a single store, which lets a second `start` in a test act as a restart or
 * another sign-in.
 */
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { BROWSER_WORKSPACE_IPC } from '../../../features/browser-workspace/contract/browser-workspace';
import { DraftStore } from '../../composer/settings/draft-store';
import {
  readCachedConversation,
  storeConversationMetadata,
} from '../../conversation/records/conversation-metadata';
import { ACTION_SNACKBAR_EVENT, type ActionSnackbarDetail } from '../../services/action-snackbar';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../../services/cloud/service-fixture';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { draftSessionProjectId } from '../../services/navigation/chat-session-key';
import { currentRoutePath, navigateTo } from '../../services/navigation/route-history';
import { readSelectedProjectId } from '../../services/navigation/selected-project';
import { readWorkspaceTabs } from '../../services/navigation/workspace-tabs';
import { onChatLeft } from '../../services/placement/leave-announcements';
import { authSession } from '../../services/session/auth-session';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { waitingAlerts } from '../../services/show-alert';
import { createHandlersForInaccessibleChatsAndProjects } from './access-reconciliation';
import { createConversationActions } from './conversation-actions';
import { ProjectConversationMemory } from './project-conversation-memory';
import { SelectionStore } from './selection-owner';
import { WorkspaceTabsStore } from './workspace-tabs-owner';

/**
 * The name is the id in capitals, so the label or message for project a says A.
 */
const project = (id: string, facts: Partial<Project> = {}): Project => ({
  id,
  name: id.toUpperCase(),
  shareable: false,
  project_origin: 'new',
  foundation_exception: null,
  ...facts,
});
/**
 * The title equals the id, so a message about the chat away contains “away”. There is no access
 * role unless a test adds one.
 */
const chat = (id: string, project_id: string | null): Conversation => ({
  id,
  title: id,
  project_id,
  status: 'active',
  updated_at: '2026-01-01',
});
/** Creates the event that the cloud service sends when a user has lost access to a chat. */
const revoked = (conversationId: string, accessRole = 'collaborator') => ({
  conversationId,
  projectId: 'b',
  accessRole,
  action: 'revoked',
});
const [a, b] = [project('a'), project('b')];
/**
 * Opening in-b while project a is selected keeps a selected, so a test can show a chat outside its
 * own project.
 */
const [inA, inB] = [chat('in-a', 'a'), chat('in-b', 'b')];

let client: QueryClient;
let owner: SelectionStore;
/**
 * `afterEach` calls this, so a test that builds its own store has to assign it too.
 */
let stopFollowing: () => void;
/**
 * Agrees unless a test overrides the next answer. Clearing the mocks between tests removes the
 * recorded calls and keeps this behavior.
 */
const confirm = vi.fn(async (_question: string, _label: string) => true);
const alert = vi.fn();
const invalidateSidebar = vi.fn();

/**
 * A second call within a test acts like a restart: the cache and the project memory are empty,
 * while local storage, the window's history and the store module's last address remain.
 */
const start = (userId = 'u1') => {
  client = new QueryClient();
  owner = new SelectionStore(userId);
  stopFollowing = owner.followAddress();
  const memory = new ProjectConversationMemory();
  return createConversationActions({
    client,
    owner,
    conversationMemory: memory,
    confirm,
    alert,
    invalidateSidebar,
  });
};
/**
 * Gives project, chat and address, with a dash for a missing one. For example, "a – /" is a new
 * chat in project a on the home page.
 */
const place = () => {
  const { project: selected, conversationId } = owner.current;
  return `${selected?.id ?? '–'} ${conversationId ?? '–'} ${currentRoutePath()}`;
};

/**
 * The browser moves through its history asynchronously. The listener is added before the move, so
 * the event can't be missed.
 */
const go = async (steps: number) => {
  const arrival = new Promise((resolve) =>
    window.addEventListener('popstate', resolve, { once: true }),
  );
  window.history.go(steps);
  await arrival;
};

beforeEach(() => {
  localStorage.clear();
  // Replaces just the current entry. Entries from earlier tests stay in the window's history.
  window.history.replaceState(null, '', '/');
  // Several tests make requests fail on purpose, which would fill the output with logged errors.
  for (const level of ['warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => {
  // Without this, the old store would keep reacting to address changes made by later tests.
  stopFollowing();
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

describe('navigation between projects and chats', () => {
  it('reopens the last open chat of a project', () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    expect(place()).toBe('a in-a /chat/in-a');
    // Leaving a stores in-a as its last chat. Nothing is stored for b, so b opens with a new chat.
    actions.restoreProjectConversation(b);
    expect(place()).toBe('b – /');
    actions.restoreProjectConversation(a);
    expect(place()).toBe('a in-a /chat/in-a');
    // Project a is already selected this time, so a new chat opens instead of in-a.
    actions.restoreProjectConversation(a);
    expect(place()).toBe('a – /');
    expect(readSelectedProjectId()).toBe('a');
  });

  it('does not reopen a chat that belongs to another project', () => {
    const actions = start();
    actions.selectProject(a);
    // Stores in-b under its own project b, while a stays selected.
    actions.selectConversation(inB);
    // The open chat's project b differs from the selected a, so nothing is stored for a. The
    // return to a therefore finds no chat.
    actions.restoreProjectConversation(project('c'));
    actions.restoreProjectConversation(a);
    expect(place()).toBe('a – /');
  });

  it("doesn't start a chat for a project member who has no access to the project's files", () => {
    const actions = start();
    // The action returns without changing the selection, so not even the project is selected.
    actions.startConversation(project('m', { access_role: 'member' }));
    expect(place()).toBe('– – /');
  });

  it("creates a new chat in the selected project if the open chat's project isn't known yet", () => {
    const actions = start();
    actions.selectProject(a);
    // Opens the chat by its address alone. Its metadata isn't cached, so its project is unknown
    // and the selected project a has to be used.
    navigateTo('/chat/in-a');
    actions.startConversation(null);
    expect(place()).toBe('a – /');
  });

  it('replaces a deleted chat in the history with a new chat', async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectConversation(chat('gone', 'a'));
    actions.selectConversation(inB);
    // The history is now the new chat, in-a, gone and in-b, and this step lands on gone.
    await go(-1);
    // The entry of the deleted chat has to be replaced, not followed by a new one. Adding an entry
    // would cut off in-b, which the last step goes forward to.
    actions.dropConversation('gone');
    expect(place()).toBe('a – /');
    await go(-1);
    expect(place()).toBe('a in-a /chat/in-a');
    await go(2);
    expect(place()).toBe('a in-b /chat/in-b');
  });

  it("going back to a project's page for new chats doesn't show another project's draft", async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectProject(b);
    // The first and the last entry both have the address "/". The project recorded for the entry's
    // index tells them apart.
    await go(-2);
    expect(place()).toBe('a – /');
    // The session key decides whose draft is shown, so it has to name project a as well.
    expect(draftSessionProjectId(owner.current.sessionKey)).toBe('a');
  });

  it("selects a new chat's project again when the user goes back or forward to the chat, unless the project no longer exists", async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectProject(b);
    await go(-1);
    expect(place()).toBe('a in-a /chat/in-a');
    await go(1);
    expect(place()).toBe('b – /');
    await go(-1);
    // Removes b from the recorded history entries. Going forward to b's new chat then finds no
    // project, and a stays selected.
    owner.forgetLostProjects([a]);
    await go(1);
    expect(place()).toBe('a – /');
  });

  it('selects no project when the user goes back to a new chat that has none', async () => {
    const actions = start();
    actions.selectProject(a);
    actions.selectConversation(inA);
    actions.selectProject(b);
    await go(-1);
    // This new entry takes the index that belonged to b's new chat. The store has to delete b's
    // record there, or going back to this entry would select b.
    actions.selectProject(null);
    actions.selectConversation(chat('alone', null));
    await go(-1);
    expect(place()).toBe('– – /');
  });

  it('restores the last open chat after a restart', () => {
    stubMainProcessBridge();
    start().selectConversation(inA);
    stopFollowing();
    // The second store starts at the home page, so the chat can come only from the address kept
    // for the account.
    window.history.replaceState(null, '', '/');
    start();
    expect(place()).toBe('– in-a /chat/in-a');
  });

  it('opens the right chat if the address changes before the first render', () => {
    const early = new SelectionStore('u1');
    // The store read the address "/" when it was created and isn't following changes yet.
    navigateTo('/chat/in-b');
    // Compares the address with the one the store started from and, as they differ, opens in-b at
    // once without waiting for an event.
    stopFollowing = early.followAddress();
    expect(early.current.conversationId).toBe('in-b');
  });

  // The columns are the case, the user who signs in, the address that u1 left, a link followed
  // afterwards, and the address expected in the end.
  it.each([
    ['the same account', 'u1', '/settings', null, '/settings'],
    ['another account', 'u2', '/settings', null, '/'],
    ['another account with an invitation', 'u2', '/invite/t', null, '/invite/t'],
    ['another account that follows a link', 'u2', '/settings', '/chat/c', '/chat/c'],
  ])('after signing in, starts at the right address for %s', (_, userId, left, link, expected) => {
    start();
    navigateTo(left);
    // Stops the first store before the link is followed, so the remembered address stays
    // /settings. The link's address then doesn't match it and is kept for u2.
    stopFollowing();
    if (link) navigateTo(link);
    start(userId);
    expect(currentRoutePath()).toBe(expected);
    // Falling back to the home page resets the history, so there is nothing to go back to. In the
    // other cases the earlier entries stay reachable.
    expect(owner.getHistoryControls().canNavigateBack).toBe(expected !== '/');
  });
});

describe('the open chat', () => {
  it('is only removed if the user confirms it and the request succeeds', async () => {
    let refuses = true;
    stubCloudService(({ path }: SentRequest) => {
      // Gets the same answer throughout the test, so `refuses` affects just the other requests.
      if (path.endsWith('/status')) return createServiceResponse({}, 404);
      return refuses ? createServiceResponse({ detail: 'Not now' }, 500) : inA;
    });
    const actions = start();
    actions.selectConversation(inA);
    // The first attempt is declined, the second is confirmed but answered with 500, and the third
    // succeeds.
    confirm.mockResolvedValueOnce(false);
    await actions.deleteActiveConversation();
    expect(confirm.mock.lastCall?.[0].split('\n')[0]).toBe('Remove chat?');
    await actions.deleteActiveConversation();
    // Covers both failed attempts, since either of them could have closed the chat.
    expect(place()).toBe('– in-a /chat/in-a');
    refuses = false;
    await actions.deleteActiveConversation();
    expect(place()).toBe('– – /');
    expect(readCachedConversation(client, 'in-a')).toBeNull();
  });

  it('is archived when the time for undoing has passed, and stays open if archiving fails', async () => {
    // The stub calls this variable at each request, so the test can switch from a refusal to a
    // success later.
    let answer: () => unknown = () => createServiceResponse({ detail: 'Not now' }, 409);
    stubCloudService(() => answer());
    const messages: ActionSnackbarDetail[] = [];
    const note = ({ detail }: { detail: ActionSnackbarDetail }) => void messages.push(detail);
    window.addEventListener(ACTION_SNACKBAR_EVENT, note);
    const actions = start();
    actions.selectConversation(inA);
    // A second click has no further effect, because the archiving is already scheduled.
    await Promise.all([actions.archiveActiveConversation(), actions.archiveActiveConversation()]);
    // Two simultaneous calls produce one snackbar, so there is a single archiving to undo.
    expect(messages).toHaveLength(1);
    // Acts as if the time for undoing had run out, which is when the request is sent.
    messages[0]?.onAutoClose?.();
    // The callback doesn't wait for the request, so the test polls. The refusal appears among the
    // waiting alerts, not through the `alert` given to the actions.
    await vi.waitFor(() => expect(waitingAlerts.getSnapshot()).toEqual(['Not now']));
    expect(place()).toBe('– in-a /chat/in-a');

    // Listens from after the refusal onward. The single call expected below belongs to the
    // successful archiving.
    const left = vi.fn();
    const stop = onChatLeft(left);
    answer = () => inA;
    await actions.archiveActiveConversation();
    messages[1]?.onAutoClose?.();
    await vi.waitFor(() => expect(place()).toBe('– – /'));
    expect(left.mock.calls).toEqual([['in-a']]);
    stop();
    // The chance to undo takes the place of a question, so `confirm` isn't used although the
    // action passes it on.
    expect(confirm).not.toHaveBeenCalled();
    window.removeEventListener(ACTION_SNACKBAR_EVENT, note);
  });

  it('gets its old title back, and an alert is shown, if renaming fails', async () => {
    stubCloudService(() => createServiceResponse({ detail: 'Too long' }, 400));
    const actions = start();
    actions.selectConversation(inA);
    await actions.renameActiveConversation('New');
    // The detail from the service's answer is shown instead of the general text that the action
    // supplies.
    expect(alert).toHaveBeenCalledWith('Too long');
    expect(readCachedConversation(client, 'in-a')?.title).toBe('in-a');
  });
});

describe('the application window', () => {
  // Collects the notices in the order in which they are shown. Tests compare the whole list, so an
  // extra notice fails them too.
  let told: (string | null)[];
  beforeEach(() => {
    told = [];
  });
  const openDrafts = () => new DraftStore(authSession.getState().user?.id ?? null);
  // Reads `client` and `owner` when it is called, so `start` has to come first. Tests in which one
  // event affects the next take their handlers from a single call.
  const reconcile = (drafts = openDrafts()) =>
    createHandlersForInaccessibleChatsAndProjects({
      client,
      selectionStore: owner,
      drafts,
      invalidateSidebar,
      refreshCollaborators() {},
      setNotice: (message) => told.push(message),
    });

  // A failed check proves nothing about access, so an answer of 500 leaves the project open just
  // as 200 does.
  it.each([
    ['access is denied', 403, '– – /', ['You no longer have access to A.']],
    ['access is confirmed', 200, 'a in-a /chat/in-a', []],
    ['the check fails', 500, 'a in-a /chat/in-a', []],
  ])(
    'after a report of lost access, closes the project only if a check confirms the loss (%s)',
    async (_, status, expected, words) => {
      stubCloudService(() => createServiceResponse({}, status));
      const actions = start();
      actions.selectProject(a);
      actions.selectConversation(inA);
      await reconcile().projectAccessChanged({ projectId: 'a', action: 'revoked' });
      expect(place()).toBe(expected);
      expect(told).toEqual(words);
    },
  );

  it("removes a project's other chats from the cache when access to the project is lost", async () => {
    stubCloudService(() => createServiceResponse({}, 403));
    const actions = start();
    actions.selectConversation(inA);
    // Leaves in-a in the cache without being open, so its removal can't be a side effect of
    // closing the open chat.
    actions.selectConversation(inB);
    await reconcile().projectAccessChanged({ projectId: 'a', action: 'revoked' });
    expect(readCachedConversation(client, 'in-a')).toBeNull();
    expect(readCachedConversation(client, 'in-b')).toEqual(inB);
  });

  it("shows a general message for a chat that can't be loaded", () => {
    start().selectConversation(chat('strange', 'a'));
    // The text passed here doesn't reach the user, who sees a general message instead.
    reconcile().conversationUnreadable('strange', 'Not found');
    expect(told).toEqual(['This chat doesn’t exist, or you don’t have access to it.']);
  });

  it('moves the draft of a chat to a new chat if a collaborator loses access to the chat', async () => {
    stubCloudService(({ path }: SentRequest) =>
      createServiceResponse({}, path.includes('/late') ? 404 : 200),
    );
    const actions = start();
    // The two roles decide what happens to the drafts: the text of a hosted chat isn't moved,
    // while a collaborator's text is.
    actions.selectConversation({ ...inA, access_role: 'host' });
    actions.selectConversation({ ...inB, access_role: 'collaborator' });
    // Opens a new chat in b, so neither of the two chats is open when access to them is lost.
    actions.startConversation(b);
    const drafts = openDrafts();
    const newChat = vi.fn();
    drafts.subscribe(newChat);
    const { conversationAccessChanged } = reconcile(drafts);
    // Both events say collaborator, but the cached role of in-a is host. The cached role wins, so
    // just the text of in-b is moved.
    for (const conversationId of ['in-a', 'in-b']) {
      getUnsentTexts().write('draft', `chat:${conversationId}`, 'Half a thought');
      conversationAccessChanged(revoked(conversationId));
    }
    expect(getUnsentTexts().list('draft')).toEqual([['b:new-conversation', 'Half a thought']]);
    // A composer that already shows the new chat has to learn that its draft changed.
    expect(newChat).toHaveBeenCalled();

    // These chats aren't cached, so the role in the event decides: the text of old is moved and
    // that of old-own is not.
    for (const [conversationId, role] of [
      ['old', 'collaborator'],
      ['old-own', 'host'],
    ] as const) {
      getUnsentTexts().write('draft', `chat:${conversationId}`, 'Older');
      conversationAccessChanged(revoked(conversationId, role));
    }
    // Moved text goes in front of the existing draft, separated by a blank line, so nothing
    // already written is lost.
    expect(getUnsentTexts().list('draft')).toEqual([
      ['b:new-conversation', 'Older\n\nHalf a thought'],
    ]);

    actions.selectProject(b);
    actions.selectConversation({ ...chat('late', 'b'), access_role: 'collaborator' });
    getUnsentTexts().write('draft', 'chat:late', 'and');
    // No event arrives for late. The check itself finds the chat missing, because the stub answers
    // 404 for its path, and the draft is moved all the same.
    await reconcile().reconcileRequired();
    getUnsentTexts().write('draft', 'chat:later', 'more');
    // The chat later is neither cached nor named in an event, yet its text is kept too. It was
    // moved last, so it comes first in the draft.
    reconcile().conversationUnreadable('later', 'Not found');
    expect(getUnsentTexts().list('draft')).toEqual([
      ['b:new-conversation', 'more\n\nand\n\nOlder\n\nHalf a thought'],
    ]);
  });

  it('keeps the focus in the open chat when access to another chat is lost', () => {
    const actions = start();
    actions.selectConversation({ ...inA, access_role: 'collaborator' });
    actions.selectConversation(inB);
    // Imitates the prompt field, since no component is rendered in this test.
    document.body.innerHTML = '<div class="prompt-markdown"><textarea></textarea></div>';
    const field = document.querySelector('textarea');
    field?.focus();
    const { conversationAccessChanged } = reconcile();
    // The lost chat is cached but not open, so the user must be able to go on typing.
    conversationAccessChanged(revoked('in-a'));
    expect(document.activeElement).toBe(field);
    conversationAccessChanged(revoked('in-b'));
    // The document's active element falls back to the body when no field has the focus.
    expect(document.activeElement).toBe(document.body);
  });

  it('shows no message for a project that the user has left', async () => {
    stubCloudService(() => createServiceResponse({}, 403));
    start().selectProject(a);
    const { projectAccessChanged } = reconcile();
    const revoked = { projectId: 'a', action: 'revoked' };
    // The same loss is reported twice at once, and only the second report carries the extra flag.
    // It has to silence the first one as well.
    await Promise.all([projectAccessChanged(revoked), projectAccessChanged(revoked, true)]);
    expect([place(), told]).toEqual(['– – /', []]);
  });

  it("doesn't close a chat that the user has opened while access to another chat was being checked", async () => {
    const answers: ((response: Response) => void)[] = [];
    // Keeps the answers pending, so the test decides when the check of in-a ends.
    stubCloudService(() => new Promise<Response>((resolve) => answers.push(resolve)));
    const actions = start();
    actions.selectConversation(inA);
    const reconciled = reconcile().reconcileRequired();
    // Makes sure that the check of in-a is under way before the user moves to in-b.
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    actions.selectConversation(inB);
    for (const end of answers) end(createServiceResponse({}, 404));
    await reconciled;
    // The late answer concerns in-a, so it may clear that chat from the cache but must not touch
    // the selection.
    expect(place()).toBe('– in-b /chat/in-b');
    expect(readCachedConversation(client, 'in-a')).toBeNull();
  });

  // Access to the chat is denied in both cases. If the project is denied too, the notice names the
  // project alone, otherwise it names the chat.
  it.each([
    ['the project', 403, ['A']],
    ['only the chat', 200, ['“away”']],
  ])(
    'reports lost access to %s even if the event about it was missed',
    async (_, projectStatus, lost) => {
      stubCloudService(({ path }: SentRequest) =>
        createServiceResponse({}, path.includes('/projects/') ? projectStatus : 403),
      );
      const actions = start();
      actions.selectProject(a);
      actions.selectConversation(chat('away', 'a'));
      // Runs the check without any event before it, as after a missed one.
      await reconcile().reconcileRequired();
      expect(owner.current.conversationId).toBeNull();
      expect(told).toEqual(lost.map((name) => `You no longer have access to ${name}.`));
    },
  );

  it("says that the user's own chat or project was removed on another computer", async () => {
    stubCloudService(() => createServiceResponse({}, 403));
    const actions = start();
    actions.selectProject({ ...a, access_role: 'owner' });
    const { conversationAccessChanged, projectAccessChanged } = reconcile();
    actions.selectConversation({ ...chat('own', 'a'), access_role: 'host' });
    // The event says collaborator, but the cached role is host, so the notice speaks of a removal
    // and not of lost access.
    conversationAccessChanged(revoked('own'));
    await projectAccessChanged({ projectId: 'a', action: 'revoked' });
    expect(told).toEqual(['“own”', 'A'].map((name) => `${name} was removed on another computer.`));
  });

  it('closes a chat and shows a message as soon as access to the chat is lost', async () => {
    start().selectConversation(chat('lost', 'a'));
    // Nothing is awaited before the assertions, so the chat has to close within this call and not
    // after a request.
    reconcile().conversationAccessChanged(revoked('lost'));
    expect(place()).toBe('– – /');
    expect(told).toHaveLength(1);
  });

  it('stops the previews of chats that were archived or deleted elsewhere', async () => {
    const { sent } = stubMainProcessBridge();
    start();
    const { conversationAccessChanged, conversationUpdated } = reconcile();
    // A chat that isn't archived must send nothing, so the list below has two messages for three
    // events.
    await conversationUpdated({ conversationId: 'open', title: null, isArchived: false });
    await conversationUpdated({ conversationId: 'put away', title: null, isArchived: true });
    conversationAccessChanged(revoked('deleted'));
    // An archived chat's preview is put to rest, while a deleted chat's preview is torn down.
    expect(sent.map(({ channel, args }) => [channel, ...args])).toEqual([
      ['browserWorkspace:restConversation', 'put away'],
      ['browserWorkspace:teardownConversation', 'deleted'],
    ]);
  });

  it('updates the open chat when it is archived or restored elsewhere', async () => {
    stubMainProcessBridge();
    start().selectConversation(inA);
    const { conversationUpdated } = reconcile();
    // Null means that the event says nothing about archiving. The second event therefore has to
    // leave the status at archived.
    for (const [isArchived, status] of [
      [true, 'archived'],
      [null, 'archived'],
      [false, 'active'],
    ] as const) {
      await conversationUpdated({ conversationId: 'in-a', title: 'A', isArchived });
      expect(readCachedConversation(client, 'in-a')).toMatchObject({ title: 'A', status });
    }
  });

  it("reloads the open chat if the chat's permission mode was changed elsewhere", async () => {
    const reads: string[] = [];
    stubCloudService(({ path }) => {
      reads.push(path);
      return { ...inA, permission_mode: 'ask_first' };
    });
    start().selectConversation(inA);
    // Caches in-b without opening it, to show that an event for a chat in the background causes no
    // request.
    storeConversationMetadata(client, inB);
    const { conversationUpdated } = reconcile();
    // The first event brings a new title, which explains why it was sent, so nothing is reloaded.
    const told = { conversationId: 'in-a', title: 'Renamed', isArchived: null };
    await conversationUpdated(told);
    await conversationUpdated({ ...told, conversationId: 'in-b', title: 'in-b' });
    expect(reads).toEqual([]);
    // The title is already Renamed by now. An event that changes nothing visible points to another
    // change, so the open chat is loaded again.
    await conversationUpdated(told);
    expect(readCachedConversation(client, 'in-a')).toMatchObject({ permission_mode: 'ask_first' });
  });

  it('stops the previews of archived and deleted chats if the events about them were missed', async () => {
    // Answers with the last part of the path as the status, so a chat's id decides its state. For
    // example, the chat archived gets the status archived.
    const { bridge } = stubCloudService(({ path }) =>
      path.endsWith('/gone') ? createServiceResponse({}, 404) : { status: path.split('/').at(-1) },
    );
    const { listBusyConversations, restConversation } = BROWSER_WORKSPACE_IPC;
    const conversationIds = ['active', 'archived', 'long archived', 'gone'];
    bridge.answer(listBusyConversations, () => ({ success: true, conversationIds }));
    start();
    const { conversationUpdated, reconcileRequired } = reconcile();
    // Tells the handlers in advance that this chat is archived, which already puts its preview to
    // rest.
    const known = { conversationId: 'long archived', title: null, isArchived: true };
    await conversationUpdated(known);
    // A new title without word on archiving must not make the handlers forget that the chat is
    // archived.
    await conversationUpdated({ ...known, title: 'Renamed', isArchived: null });
    await reconcileRequired();
    const rested = () =>
      bridge.sent.flatMap(({ channel, args }) => (channel === restConversation.name ? args : []));
    // The chat long archived appears once, from its event, although it is also in the list of busy
    // chats. The chat active is left alone, and the missing one is put to rest.
    await vi.waitFor(() => expect(rested()).toEqual(['long archived', 'archived', 'gone']));
  });

  it('shows no message for a project that the user deletes', async () => {
    start().selectProject(project('own'));
    const { projectAccessChanged } = reconcile();
    // Keeps the promise of the handler that starts inside the stub, so the test can wait for it
    // after the deletion.
    let lost = Promise.resolve();
    stubCloudService(({ method }) => {
      // The check after the event is refused and so confirms the loss. The notice has to stay away
      // because the user's own deletion is in progress.
      if (method !== 'DELETE') return createServiceResponse({}, 403);
      lost = projectAccessChanged({ projectId: 'own', action: 'revoked' });
      return createServiceResponse({});
    });
    await cloudApi.deleteProject('own');
    await lost;
    expect([place(), told]).toEqual(['– – /', []]);
  });

  it('shows no message for a chat that the user deletes', async () => {
    const actions = start();
    actions.selectConversation(inB);
    const { conversationAccessChanged } = reconcile();
    stubCloudService(({ method }) => {
      if (method === 'DELETE') {
        // The event arrives before the deletion is answered. The chat is then already closed when
        // the action removes it, and this has to work without a notice.
        conversationAccessChanged(revoked('in-b'));
      }
      return createServiceResponse({});
    });
    await actions.deleteActiveConversation();
    expect([place(), told]).toEqual(['– – /', []]);
  });
});

describe('project tabs', () => {
  const KEY = 'vostrel.workspace-tabs.v1';
  // Writes the stored form directly, as an earlier session would have left it. The first id
  // becomes the active tab.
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
    return new WorkspaceTabsStore(client, owner, actions);
  };
  // The labels are project names, so tabs for a and b read A and B.
  const labels = (tabs: WorkspaceTabsStore) => tabs.getTabs().tabs.map(({ label }) => label);

  it('are restored at the next start, even if the cloud service was unavailable at the previous start', async () => {
    save('a', 'b', 'gone');
    // The stub reads this at each request, which lets the service recover between the two starts.
    let status = 500;
    stubCloudService(({ path }: SentRequest) => {
      const id = /projects\/(\w+)/.exec(path)?.[1] ?? '';
      // This project is missing at both starts, unlike the others, which are just unavailable at
      // first.
      return id === 'gone'
        ? createServiceResponse({}, 404)
        : createServiceResponse(project(id), status);
    });
    const first = open();
    await first.restore();
    expect(labels(first)).toEqual([]);
    // Changes the tabs while none is loaded. The saved tabs have to survive this, or the second
    // start would find nothing to restore.
    first.reorderTabs([]);
    stopFollowing();
    status = 200;
    const second = open();
    await second.restore();
    expect(labels(second)).toEqual(['A', 'B']);
    expect(second.getTabs().activeTabId).toBe('project:a');
    // The tab of the missing project has also left the storage, so it isn't tried again at the
    // next start.
    expect(readWorkspaceTabs(localStorage)?.tabs).toHaveLength(2);
  });

  it('keep their order if only some of their projects can be loaded', async () => {
    save('a', 'b', 'c');
    stubCloudService(({ path }: SentRequest) => {
      const id = /projects\/(\w+)/.exec(path)?.[1] ?? '';
      return createServiceResponse(project(id), id === 'b' ? 200 : 500);
    });
    const tabs = open();
    await tabs.restore();
    expect(labels(tabs)).toEqual(['B']);
    const saved = readWorkspaceTabs(localStorage)?.tabs ?? [];
    // The two projects that couldn't be loaded keep their places around b in the storage.
    expect(saved.map(({ projectId }) => projectId)).toEqual(['a', 'b', 'c']);

    // The list arrives in the order c, b, a, but the tabs return in their saved order, and a
    // becomes active as it was saved.
    tabs.projectsChanged([project('c'), b, a]);
    expect([labels(tabs), tabs.getTabs().activeTabId]).toEqual([['A', 'B', 'C'], 'project:a']);
    tabs.closeTab('project:c');
    expect(readWorkspaceTabs(localStorage)?.tabs).toHaveLength(2);
  });

  it('open next to the active tab, which becomes active again when the new tab is closed', () => {
    const tabs = open();
    tabs.openProjectTab(a);
    tabs.openProjectTab(b);
    expect(labels(tabs)).toEqual(['A', 'B']);
    // The tab of b opened in the background, so the user is still in a.
    expect(place()).toBe('a – /');
    tabs.selectTab('project:b');
    storeConversationMetadata(client, inB);
    navigateTo('/chat/in-b');
    // Ties the chat to b's tab, so that selecting the tab later opens in-b again instead of a new
    // chat.
    tabs.recordConversation('b', 'in-b');
    tabs.selectTab('project:a');
    expect(place()).toBe('a – /');
    tabs.selectTab('project:b');
    expect(place()).toBe('b in-b /chat/in-b');
    tabs.closeTab('project:b');
    expect(place()).toBe('a – /');
  });

  it('close when their project is gone, and the next tab opens', () => {
    const tabs = open();
    tabs.openProjectTab(a);
    tabs.openProjectTab(b);
    tabs.selectTab('project:b');
    // Project b hasn't been in any list so far, so its absence doesn't close the tab. It may
    // simply be too new for this list.
    tabs.projectsChanged([a]);
    expect(labels(tabs)).toEqual(['A', 'B']);
    tabs.projectsChanged([a, b]);
    // Now b was listed before and is missing, which counts as gone. Its tab was active, so a
    // opens.
    tabs.projectsChanged([a]);
    expect([labels(tabs), place()]).toEqual([['A'], 'a – /']);
  });

  // The columns are the place, the expected result and the way there. In both cases b stays the
  // selected project although its tab closes.
  it.each([
    ['the settings', 'b – /settings', () => navigateTo('/settings')],
    [
      'a chat of another project',
      'b in-c /chat/in-c',
      (actions: ReturnType<typeof start>) => actions.selectConversation(chat('in-c', 'c')),
    ],
  ])('close when their project is gone, but the user stays in %s', (_, expected, goElsewhere) => {
    // Doesn't use `open`, because going to the other chat needs the actions themselves.
    const actions = start();
    const tabs = new WorkspaceTabsStore(client, owner, actions);
    tabs.openProjectTab(a);
    tabs.openProjectTab(b);
    tabs.selectTab('project:b');
    tabs.projectsChanged([a, b]);
    goElsewhere(actions);
    // The user is no longer on a page of b, so closing its tab must not move them to a.
    tabs.projectsChanged([a]);
    expect([labels(tabs), place()]).toEqual([['A'], expected]);
  });
});
