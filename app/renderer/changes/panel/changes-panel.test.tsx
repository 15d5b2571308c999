/*
 * Tests the changes panel on two levels. The first tests pass hand-made checkout states to the
 * functions that choose what is listed and opened. The later ones render the panel on a test
 * checkout, where files are changed with `write` and `git`, while the Git actions and their view
 * are faked. They start with `open`, which only prepares things, and call the returned `show` once
 * the files are in place. `change` then replaces the faked view while the panel is mounted.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { type ReactNode, useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../../base/node/remove-folder-fixture';
import { hostPullRequests } from '../../pull-requests/host-pull-requests';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { deleteUnsentTexts } from '../../services/kept-texts/kept-texts-fixture';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { GitContextRefreshProvider } from '../git-context/git-context-provider';
import {
  createLinkedPullRequest,
  linkedPullRequestKey,
} from '../pull-requests/linked-pull-requests';
import { createTestCheckout } from '../source/checkout-fixture';
import { ChangesPanel, type ChangesPanelProps } from './changes-panel';
import {
  autoSelectedChangeKey,
  type CheckoutState,
  createCheckoutState,
  getMergedPullRequestHeads,
  getPullRequestsOfCheckout,
  getPullRequestsWithoutCheckout,
  listChatCheckouts,
  replaceEmptyChangesWithNull,
} from './checkout-states';
import { getChangesPanelContent } from './open-change';

// Gives the list a height, because the test environment has no layout and would render no rows otherwise.
beforeEach(() => void vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600));
// Commit message drafts survive unmounting, and the rendered panels share the conversation ID
// "chat". Without the deletion, a test would start with the message typed in the one before.
afterEach(() => {
  cleanup();
  deleteUnsentTexts();
  vi.restoreAllMocks();
});

/**
 * The ID doubles as path and branch, so expected labels can be read off the ID. Paths such as
 * `/old` aren't created by these tests.
 */
const worktree = (id: string, created_at: string) => ({
  id,
  created_at,
  path: `/${id}`,
  branch: id,
  context: '',
  repo_root: '/p',
  base_branch: 'main',
});
/**
 * The ID must equal the `conversationId` that `PanelWithHeader` passes, because the panel treats a
 * conversation with another ID as not loaded yet.
 */
const chat = (selected_id: string | null, ...items: object[]) =>
  ({ id: 'chat', metadata: { worktrees: { selected_id, items } } }) as unknown as Conversation;

it('the changes panel lists the checkouts of a chat, beginning with the checkout that the chat is using', () => {
  const place = { projectPath: '/p', branch: 'main' };
  const shown = (conversation: Conversation | null) =>
    listChatCheckouts({ ...place, conversation }).map(({ id, label }) => `${id} ${label}`);
  // A lone local checkout has no label, which the template string prints as "null".
  expect(shown(null)).toEqual(['local null']);
  const items = [worktree('old', '1'), worktree('new', '2')];
  // The selected worktree comes first although it is older, and the local checkout is left out.
  expect(shown(chat('old', ...items))).toEqual(['worktree:old old', 'worktree:new new']);
  // Without a selected worktree the local checkout leads, now labelled with its branch, and the
  // worktrees follow from newest to oldest: "2" before "1".
  expect(shown(chat(null, ...items))).toEqual([
    'local main',
    'worktree:new new',
    'worktree:old old',
  ]);
});

const files = [{ path: 'a', status: 'modified' as const }];
const dirty = {
  status: 'ready' as const,
  changes: { staged: files, unstaged: [], untracked: [], conflicted: [], versions: {} },
};
const clean = { status: 'ready' as const, changes: { ...dirty.changes, staged: [] } };
const none = { status: 'ready' as const, changes: { files: [], commitCount: 0 } };
/**
 * Differs from `none` only in the commit count, so a commit has to count as a change even if it
 * lists no files.
 */
const ahead = { status: 'ready' as const, changes: { files: [], commitCount: 1 } };
const loading = { status: 'loading' as const };
/**
 * Builds a clean, active checkout, so that a test names only the facts it is about. Only "local"
 * has no label, which is what selects the flat layout.
 */
const state = (id: string, facts: Partial<CheckoutState>): CheckoutState => ({
  id,
  label: id === 'local' ? null : id,
  path: null,
  branch: null,
  isActive: true,
  uncommitted: clean,
  committed: none,
  ...facts,
});

it('the changes panel automatically opens a change if the panel lists no other changes', () => {
  // A key is the checkout's ID followed by the kind of change. Null stands for staying on the
  // list: because nothing changed, because there are two changes, because a read that is still
  // loading could add a second one, or because another checkout is listed too, even a clean one.
  const cases: [CheckoutState[], string | null][] = [
    [[state('local', { uncommitted: dirty })], 'local:uncommitted'],
    [[state('local', { committed: ahead })], 'local:committed'],
    [[state('local', { uncommitted: dirty, committed: ahead })], null],
    [[state('local', { uncommitted: dirty, committed: loading })], null],
    [[state('local', {})], null],
    [[state('a', { uncommitted: dirty })], 'a:uncommitted'],
    [[state('a', { uncommitted: dirty }), state('b', {})], null],
    [[state('a', { uncommitted: dirty }), state('b', { uncommitted: loading })], null],
  ];
  for (const [states, key] of cases) expect(autoSelectedChangeKey(states, [])).toBe(key);

  // The worktree ID "a" belongs to the checkout "worktree:a", so this pull request is that
  // checkout's only entry and gets opened.
  const own = createLinkedPullRequest('https://git.example/p/pulls/7', { worktreeId: 'a' });
  const other = createLinkedPullRequest('https://git.example/p/pulls/8');
  const unchanged = state('worktree:a', {});
  expect(autoSelectedChangeKey([unchanged], [own])).toBe(linkedPullRequestKey(own));
  // A pull request that isn't linked to the labelled checkout is not opened automatically, whereas
  // beside a clean local checkout it is.
  expect(autoSelectedChangeKey([unchanged], [other])).toBeNull();
  expect(autoSelectedChangeKey([state('local', {})], [other])).toBe(linkedPullRequestKey(other));
  // The commit and the pull request are two entries, so neither is preferred.
  expect(autoSelectedChangeKey([state('worktree:a', { committed: ahead })], [own])).toBeNull();
});

it("the changes panel hides commits that were already merged with the chat's pull request", () => {
  // The pull request was merged at head "b". Both calls below use a commit count of 1, so the head
  // alone decides: "b" is dropped as merged, and "c" stays because it is a later state of the
  // branch.
  const pull_request = { state: 'MERGED', head_sha: 'b' };
  const conversation = chat('old', { ...worktree('old', '1'), pull_request });
  const [checkout] = listChatCheckouts({ conversation, projectPath: '/p', branch: 'old' });
  const isListed = (head: string) => {
    const committed = { changes: { files: [], commitCount: 1, head } };
    const changes = { uncommitted: {}, committed };
    return replaceEmptyChangesWithNull(
      createCheckoutState(checkout as never, changes, getMergedPullRequestHeads(conversation)),
    );
  };
  expect(isListed('b').committed).toBeNull();
  expect(isListed('c').committed).not.toBeNull();
});

it("the changes panel shows a chat's own pull request together with the checkout that the chat is using", () => {
  const own = createLinkedPullRequest('https://git.example/p/pulls/7', { isOwn: true });
  const other = createLinkedPullRequest('https://git.example/p/pulls/8');
  // The first checkout is active by default. `isOwn` ties the pull request to the active checkout
  // without naming a worktree, so the inactive one gets nothing.
  const states = [state('worktree:a', {}), state('worktree:b', { isActive: false })];
  expect(states.map((place) => getPullRequestsOfCheckout(place, [own, other]))).toEqual([
    [own],
    [],
  ]);
  // The own pull request must be missing here, or the list would show it both with its checkout
  // and among the others.
  expect(getPullRequestsWithoutCheckout(states, [own, other])).toEqual([other]);
});

it('keeps the selected change open in the changes panel as long as the change exists', () => {
  const pullRequest = createLinkedPullRequest('https://git.example/p/pulls/7');
  // Asks for the panel's content with a single local checkout and no pull requests. `opened` is
  // the key that was open before, and the defaults describe a loaded chat whose list hasn't been
  // visible yet.
  const open = (
    opened: string | null,
    facts: Partial<CheckoutState>,
    { isChatLoaded = true, wasListVisible = false } = {},
  ) => {
    const known = {
      states: [state('local', facts)],
      pullRequests: [],
      hasPullRequestWarning: false,
    };
    const place = { isChatLoaded, wasListVisible };
    const { key, isAwaited, isOnlyOne } = getChangesPanelContent(opened, { ...known, ...place });
    return { key, isAwaited, isOnlyOne };
  };
  const uncommitted = { key: 'local:uncommitted', isAwaited: false, isOnlyOne: true };
  expect(open(null, { uncommitted: dirty })).toEqual(uncommitted);
  // A second change doesn't close the open one. It only ends `isOnlyOne`, which gives the panel a
  // reason to offer the way back to the list.
  expect(open(uncommitted.key, { uncommitted: dirty, committed: ahead })).toEqual({
    ...uncommitted,
    isOnlyOne: false,
  });
  // While the open change is being read again, its key must survive, or each refresh would throw
  // the user back to the list.
  expect(open(uncommitted.key, { uncommitted: loading })).toMatchObject({
    key: uncommitted.key,
    isAwaited: true,
  });
  // One change is known and the other is still loading, so it is undecided whether the first can
  // be opened automatically. The panel waits, unless the list was already visible: then the list
  // stays instead of giving way to a skeleton.
  const partly = { uncommitted: dirty, committed: loading };
  expect(open(null, partly)).toMatchObject({ key: null, isAwaited: true });
  expect(open(null, partly, { wasListVisible: true })).toMatchObject({
    key: null,
    isAwaited: false,
  });
  // Until the chat is loaded, a missing change proves nothing, so the key is kept. With the chat
  // loaded and the checkout clean, it is dropped.
  expect(open(uncommitted.key, {}, { isChatLoaded: false }).key).toBe(uncommitted.key);
  expect(open(uncommitted.key, {}).key).toBeNull();
  // This is the situation after committing everything: the uncommitted change is gone, and the
  // commit is now the only entry, so the panel moves on to it.
  expect(open(uncommitted.key, { committed: ahead }).key).toBe('local:committed');

  const listed = {
    states: [state('local', {})],
    pullRequests: [pullRequest],
    isChatLoaded: true,
    wasListVisible: false,
  };
  // A pull request is opened by its linked URL instead of a checkout key.
  expect(
    getChangesPanelContent(pullRequest.linkedUrl, { ...listed, hasPullRequestWarning: false }),
  ).toMatchObject({
    pullRequest,
    isOnlyOne: true,
  });
  // The warning prevents automatic opening, even though there is just one pull request. The panel
  // hands the warning text to the list alone, so opening the entry would hide it.
  expect(getChangesPanelContent(null, { ...listed, hasPullRequestWarning: true }).key).toBeNull();
});

/**
 * Plays the part of the surrounding rail: it keeps the header actions that the panel reports in
 * state and renders them, so that tests can find the button for creating a pull request. The user
 * text has outer spaces on purpose, because one test expects it to arrive trimmed.
 */
function PanelWithHeader(
  place: Pick<ChangesPanelProps, 'projectPath' | 'remoteConversationId' | 'conversation'>,
) {
  const [headerActions, setHeaderActions] = useState<ReactNode>(null);
  return (
    <>
      <header>{headerActions}</header>
      <ChangesPanel
        {...place}
        conversationId="chat"
        latestUserText={() => '  Mend the menu. '}
        isPanelActive
        viewer={null}
        onHeaderActionsChange={setHeaderActions}
        onPrefillPrompt={() => {}}
        onAskAgent={() => {}}
        isAgentBusy={() => false}
        onAddSelectedTextPill={() => {}}
      />
    </>
  );
}

/**
 * Prepares a checkout and a fake service but renders nothing, so a test can first create files,
 * commits or conflicts.
 */
async function open(conversation: Conversation | null = null) {
  const { platform, git, write, folder } = await createTestCheckout();
  // Actions fail unless a test overrides the next call. The tests look for "index.lock exists", so
  // the panel has to strip the "fatal: " prefix.
  const runGitAction = vi.fn(
    async (): Promise<object> => ({ success: false, error: 'fatal: index.lock exists' }),
  );
  const view = { publishState: {}, git: { branch: 'main', resolved_project_path: folder } };
  let currentView: object = { ...view, commitDisabled: false };
  // Does nothing until the panel has subscribed. A view changed earlier isn't lost, because the
  // subscription reports `currentView` right away.
  let tell: (view: unknown) => void = () => {};
  const service = {
    ...platform,
    runGitAction: runGitAction as never,
    refreshGitActionView: async () => ({ success: true, snapshot: currentView }) as never,
    subscribeGitActionView: (async (_request: unknown, onChange: (view: unknown) => void) => {
      tell = onChange;
      onChange(currentView);
      return () => {};
    }) as never,
  };
  const place = { projectPath: folder, remoteConversationId: null, conversation };
  // Creates a new query client per call, so a second `show` can't take anything from the query
  // cache of the first. What survives, such as a draft, must be kept elsewhere.
  const show = () =>
    render(
      <QueryClientProvider client={new QueryClient()}>
        <PlatformProvider service={service}>
          <GitContextRefreshProvider {...place} onConversationUpdated={() => {}}>
            <PanelWithHeader {...place} />
          </GitContextRefreshProvider>
        </PlatformProvider>
      </QueryClientProvider>,
    );
  const lose = () => removeFolderWithRetries(folder);
  const change = (next: object) => {
    // Starts from the base view and not from the current one, so facts from an earlier `change`
    // are dropped unless they are passed again.
    currentView = { ...view, ...next };
    act(() => tell(currentView));
  };
  return { git, write, lose, show, runGitAction, change };
}

/** Creates a conflict in `a.txt` by merging or rebasing two branches. */
async function createConflict(
  { git, write }: Pick<Awaited<ReturnType<typeof open>>, 'git' | 'write'>,
  command: 'merge' | 'rebase',
) {
  // Overwrites the single line of `a.txt`, so "theirs" and "ours" change the same line and cannot
  // be combined.
  const commit = async (text: string) => {
    await write('a.txt', `${text}\n`);
    await git('add', '.');
    await git('commit', '-qm', text);
  };
  await commit('base');
  await git('checkout', '-qb', 'theirs');
  await commit('theirs');
  await git('checkout', '-q', 'main');
  await commit('ours');
  // Git has to fail here. If it succeeded there would be no conflict, and the tests that build on
  // it would check nothing.
  await expect(git(command, 'theirs')).rejects.toThrow();
}

it('shows files with merge conflicts, and does not commit them', async () => {
  const { git, write, show, runGitAction } = await open();
  await createConflict({ git, write }, 'merge');
  show();
  await screen.findByText('1 file has merge conflicts');
  // The two plus signs come from Git's combined diff format: the marker line exists in neither of
  // the merged versions.
  await screen.findByText('++<<<<<<< HEAD');
  // The click has to lead to the explanation without ever reaching the Git action.
  fireEvent.click(screen.getByRole('button', { name: 'Commit changes' }));
  await screen.findAllByText('Resolve the merge conflicts before committing.');
  expect(runGitAction).not.toHaveBeenCalled();
});

it('the changes panel shows new changes to the open file after a commit has failed', async () => {
  const { write, show } = await open();
  await write('new.txt', 'first\n');
  show();
  await screen.findByText('first');
  fireEvent.click(screen.getByRole('button', { name: 'Commit changes' }));
  // Waits for the failure first, so that the writes below happen after the commit has ended.
  await screen.findByText('index.lock exists');
  await write('new.txt', 'second\n');
  await screen.findByText('second');
  await write('also.txt', 'other\n');
  await screen.findByRole('button', { name: /^also.txt/ });
  // A second file has joined the list, but the file that was open must remain the current one.
  screen.getByRole('button', { name: /^new.txt/, current: true });
});

it('gives no reason for the disabled commit button while the commit is running', async () => {
  const { runGitAction, show, write } = await open();
  await write('new.txt', 'first\n');
  show();
  await screen.findByText('first');
  // The promise never settles, which keeps the action running for the rest of the test. The empty
  // `description` then asserts that the button carries no explanation.
  runGitAction.mockImplementationOnce(() => new Promise(() => {}));
  fireEvent.click(screen.getByRole('button', { name: 'Commit changes' }));
  screen.getByRole('button', { name: 'Committing…', description: '' });
});

it('shows changed and resolved files during a rebase, although no branch is checked out', async () => {
  const { git, write, show, change } = await open();
  await createConflict({ git, write }, 'rebase');
  show();
  // Imitates the view without a current branch. The files must still be listed, so the panel may
  // not depend on the view's Git facts for them.
  change({ publishState: null, git: null });
  await screen.findByText('1 conflict');
  await write('new.txt', 'new\n');
  await screen.findByText(/1 untracked/);
  // Staging the file is how Git learns that its conflict is resolved.
  await git('add', 'a.txt');
  await vi.waitFor(() => expect(screen.queryByText('1 conflict')).toBeNull());
});

it('shows that a pull request is being created until the action has ended', async () => {
  const { change, runGitAction, show, write } = await open();
  await write('new.txt', 'first\n');
  show();
  await screen.findByText('first');
  change({ publishState: { hasChanges: true }, createPrDisabled: false });
  const message = screen.getByLabelText('Commit message');
  fireEvent.change(message, { target: { value: 'feat: say it' } });
  // Is replaced when the action starts, so the test can decide when it ends.
  let end = () => {};
  runGitAction.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        end = () => resolve({ success: false, error: 'No.' });
      }),
  );
  fireEvent.click(screen.getByRole('button', { name: 'Create pull request' }));
  // The view already reports the open pull request while the action is still running. The button
  // must keep saying "Creating…" and not vanish early.
  change({ publishState: { hasChanges: false }, scopedPrInfo: { state: 'OPEN', number: 7 } });
  screen.getByRole('button', { name: 'Creating…' });
  expect(runGitAction).toHaveBeenCalledWith(
    expect.objectContaining({ operation: 'create-pr', commitMessage: 'feat: say it' }),
  );
  end();
  // The pattern covers both "Create pull request" and "Creating…", so the button must be gone in
  // either form.
  await vi.waitFor(() => expect(screen.queryByRole('button', { name: /^Creat/ })).toBeNull());
});

it("the changes panel stops asking whether to include the user's commits if the branch gets a new commit", async () => {
  const { change, runGitAction, show } = await open();
  show();
  // Passes the complete set of facts each time, because `change` doesn't build on the previous
  // view.
  const atCommit = (localHeadSha: string) =>
    change({ publishState: { hasChanges: true, localHeadSha }, needsPushForPr: true });
  atCommit('first');
  // This code makes the panel offer "Push anyway" beside the message, while the normal button
  // stays available.
  const refusal = { success: false, error: 'Files of yours were committed.', code: 'OWN_COMMITS' };
  runGitAction.mockResolvedValueOnce(refusal);
  fireEvent.click(await screen.findByRole('button', { name: 'Commit and push' }));
  await screen.findByRole('button', { name: 'Push anyway' });
  screen.getByRole('button', { name: 'Commit and push' });
  // An update with the same head leaves the question open. Only the new head "second" withdraws
  // it, since the answer would then cover commits that the question wasn't about.
  atCommit('first');
  screen.getByText(refusal.error);
  atCommit('second');
  expect(screen.queryByText(refusal.error)).toBeNull();
  screen.getByRole('button', { name: 'Commit and push' });
});

it('shows the previous name of a renamed file', async () => {
  const { git, write, show } = await open();
  await write('old.txt', 'text\n');
  await git('add', '.');
  await git('commit', '-qm', 'First');
  // Stages the rename as well, so the old name comes from the commit made just before.
  await git('mv', 'old.txt', 'new.txt');
  show();
  await screen.findByRole('button', { name: 'Collapse old.txt → new.txt' });
});

it('offers to commit only the staged changes if there are also unstaged ones', async () => {
  const { git, write, show, runGitAction } = await open();
  await write('chosen.txt', 'a\n');
  await write('other.txt', 'b\n');
  // Leaves `other.txt` untracked, which is enough for the button to offer only the staged part.
  await git('add', 'chosen.txt');
  show();
  const message = await screen.findByLabelText('Commit message');
  // The outer spaces must be gone from the message that reaches the action.
  fireEvent.change(message, { target: { value: ' Choose ' } });
  fireEvent.click(await screen.findByRole('button', { name: 'Commit staged' }));
  await vi.waitFor(() =>
    expect(runGitAction).toHaveBeenCalledWith(
      expect.objectContaining({
        operation: 'commit-staged',
        commitMessage: 'Choose',
        latestUserText: 'Mend the menu.',
      }),
    ),
  );
  // With both files staged nothing is left out, so the distinction and its label disappear.
  await git('add', 'other.txt');
  await vi.waitFor(() => expect(screen.queryByText('Commit staged')).toBeNull());
  screen.getByRole('button', { name: 'Commit changes' });
});

it('keeps the commit message until something is committed, even if the panel is closed in the meantime', async () => {
  const { write, show, runGitAction } = await open();
  await write('new.txt', 'first\n');
  const { unmount } = show();
  const field = () => screen.findByLabelText<HTMLTextAreaElement>('Commit message');
  fireEvent.change(await field(), { target: { value: 'Say it first' } });
  // Unmounting discards the component's state, so the text found after the second `show` can only
  // come from the stored draft.
  unmount();
  show();
  expect((await field()).value).toBe('Say it first');
  const press = () => fireEvent.click(screen.getByRole('button', { name: 'Commit changes' }));
  press();
  await screen.findByText('index.lock exists');
  expect((await field()).value).toBe('Say it first');
  const message = 'The uncommitted files were left out.';
  // A successful action without `hasCommitted` has used no message, so the draft must stay. Only
  // the third attempt, which reports a commit, may clear it.
  runGitAction.mockResolvedValueOnce({ success: true, message });
  press();
  await screen.findByText(message);
  expect((await field()).value).toBe('Say it first');
  runGitAction.mockResolvedValueOnce({ success: true, hasCommitted: true });
  press();
  await vi.waitFor(async () => expect((await field()).value).toBe(''));
});

it('shows an error for a missing folder instead of saying that nothing has changed', async () => {
  const { lose, show } = await open();
  show();
  // Proves that the folder can be read and is clean, so the later error is due to its removal.
  await screen.findByText('No changes yet');
  cleanup();
  await lose();
  show();
  await screen.findByText("Couldn't load local changes");
});

it('hides the removed worktrees of a chat, but still lists their pull requests', async () => {
  // The lookup fails, so the row for #7 has to come from what the chat itself stores.
  vi.spyOn(hostPullRequests, 'listRepositoryPullRequests').mockRejectedValue(new Error('Away.'));
  const url = 'https://git.example/p/pulls/7';
  const merged = { ...worktree('merged', '1'), pull_request: { number: 7, url, state: 'MERGED' } };
  const { show } = await open(chat(null, merged, worktree('tried', '2')));
  show();
  await screen.findByRole('button', { name: /^PR #7/ });
  // This worktree has no pull request, so nothing of it may remain in the list.
  await vi.waitFor(() => expect(screen.queryByText('tried')).toBeNull());
  expect(screen.queryByText(/unavailable/)).toBeNull();
});

it('keeps the search text for pull requests when the user opens one and returns to the list', async () => {
  // Rows of 1000 pixels in a surface of 600 make the list overflow. Otherwise the search field
  // wouldn't appear, because it is shown only for a long list or an active search.
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(1000);
  const list = vi.spyOn(hostPullRequests, 'listRepositoryPullRequests');
  list.mockRejectedValue(new Error('Away.'));
  const item = (id: string, number: number) => ({
    ...worktree(id, id),
    context: id,
    pull_request: { number, url: `https://git.example/p/pulls/${number}`, state: 'OPEN' },
  });
  const { show } = await open(chat(null, item('first', 7), item('second', 8)));
  show();
  const search = () => screen.findByLabelText<HTMLInputElement>('Search pull requests');
  fireEvent.change(await search(), { target: { value: 'second' } });
  expect(screen.queryByRole('button', { name: 'PR #7: first' })).toBeNull();
  fireEvent.click(screen.getByRole('button', { name: /^PR #8/ }));
  fireEvent.click(await screen.findByRole('button', { name: 'All changes' }));
  expect((await search()).value).toBe('second');
});
