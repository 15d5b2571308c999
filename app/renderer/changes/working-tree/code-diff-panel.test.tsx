/*
 * Tests the diff panel against a real repository: the tests click its buttons, then check both the
 * page and the result on disk or in Git's index. Each test starts with `open`, which commits two
 * files, changes both, adds an untracked one and waits until the panel lists three files. Actions
 * run asynchronously, so the tests wait for a new file count or message before they check the
 * repository.
 */
import { access, readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { startCommitThatKeepsIndexLocked } from '../../../../base/node/git/unfinished-commit-fixture';
import { PlatformProvider } from '../../services/platform/platform-provider';
import type { PlatformService } from '../../services/platform/platform-service';
import { GitContextRefreshProvider } from '../git-context/git-context-provider';
import { createTestCheckout } from '../source/checkout-fixture';
import { CodeDiffPanel } from './code-diff-panel';

afterEach(cleanup);

type Checkout = Awaited<ReturnType<typeof createTestCheckout>>;

/**
 * Members in `answers` replace those of the real service. `prepare` runs after the edits but
 * before rendering, and must leave three changed files, because `open` waits for that count.
 */
async function open(
  answers: Partial<PlatformService> = {},
  prepare: (checkout: Checkout) => Promise<unknown> = async () => {},
) {
  const checkout = await createTestCheckout();
  const { folder, write } = checkout;
  const platform = { ...checkout.platform, ...answers };
  // Git treats brackets in a path as a pattern and by default quotes names with quotation marks or
  // non-ASCII letters in its output, so this name fails if a path isn't escaped and parsed
  // correctly.
  await write('[ab] "é".txt', 'kept');
  await write('a.txt', 'a');
  await checkout.git('add', '.');
  await checkout.git('commit', '-qm', 'Files');
  await write('[ab] "é".txt', 'changed');
  await write('a.txt', 'changed');
  await write('new one.txt', 'new');
  await prepare(checkout);
  const service = { ...platform, subscribeGitActionView: async () => () => {} };
  // A function rather than an element, so that a test can render the same tree again with another
  // project path.
  const drawn = (projectPath: string | null) => (
    <PlatformProvider service={service}>
      <GitContextRefreshProvider
        {...{ conversation: null, projectPath, remoteConversationId: null }}
        onConversationUpdated={() => {}}
      >
        <CodeDiffPanel projectPath={projectPath} remoteConversationId={null} />
      </GitContextRefreshProvider>
    </PlatformProvider>
  );
  const page = render(drawn(folder));
  await screen.findByText('3 files');
  // Finds the card through the label of its collapse button, so the card must be expanded. A
  // renamed file needs the label with both paths, such as `a.txt → moved.txt`.
  const actOn = (path: string, action: string) => {
    const card = screen.getByRole('button', { name: `Collapse ${path}` }).closest('.diff-card');
    const button = card?.querySelector(`[aria-label="${action}"]`);
    if (!button) throw new Error(`${path} has no such button.`);
    fireEvent.click(button);
  };
  const read = (name: string) => readFile(join(folder, name), 'utf8');
  return { ...checkout, page, drawn, actOn, read };
}

async function answer(question: RegExp, label: string): Promise<void> {
  // Waits for the question, then searches only its dialog, because a card can have a button with
  // the same label, such as “Revert file”.
  const text = await screen.findByText(question);
  const dialog = within(text.closest('[role="dialog"], [role="alertdialog"]') as HTMLElement);
  fireEvent.click(dialog.getByRole('button', { name: label }));
}

it('stages and reverts only the chosen file, even if its name has unusual characters', async () => {
  const { git, actOn, read, folder } = await open();
  actOn('[ab] "é".txt', 'Revert file');
  await answer(/^This permanently discards the file’s uncommitted changes \(.* line/, 'Cancel');
  // Cancelling must leave the changed text on disk.
  expect(await read('[ab] "é".txt')).not.toBe('kept');
  actOn('[ab] "é".txt', 'Revert file');
  await answer(
    /^This permanently discards the file’s uncommitted changes \(.* line/,
    'Revert file',
  );
  await screen.findByText('2 files');
  expect(await read('[ab] "é".txt')).toBe('kept');
  expect(await read('a.txt')).toBe('changed');
  actOn('a.txt', 'Stage file');
  // A staged file without further edits leaves the working tree list, so only the untracked file
  // remains.
  await screen.findByText('1 file');
  expect(await git('diff', '--cached', '--name-only')).toBe('a.txt');
  // Git has no earlier version of an untracked file, so reverting it deletes it and the dialog
  // asks a different question.
  actOn('new one.txt', 'Revert file');
  await answer(/never committed/, 'Delete file');
  await screen.findByText('No changes in the working tree');
  await expect(access(join(folder, 'new one.txt'))).rejects.toThrow();
});

it.each(['Stage file', 'Revert file'])(
  'the action “%s” applies to both the old and the new path of a renamed file',
  async (action) => {
    const { git, actOn, read } = await open({}, async ({ folder, git, write }) => {
      // Restores the committed text, so that Git sees the move as a rename with identical content.
      await write('a.txt', 'a');
      await rename(join(folder, 'a.txt'), join(folder, 'moved.txt'));
      // Makes the new path visible to `git diff` without staging its content. Otherwise it would
      // be untracked, and Git would report a deletion instead of a rename.
      await git('add', '--intent-to-add', 'moved.txt');
    });
    actOn('a.txt → moved.txt', action);
    if (action === 'Revert file') await answer(/uncommitted changes/, 'Revert file');
    await screen.findByText('2 files');
    const status = await git('status', '--porcelain', '--', 'a.txt', 'moved.txt');
    // An empty status means that both paths match the last commit again. `R` in the first column
    // means that the rename is fully staged; staging just one path would show a lone addition or
    // deletion.
    expect(status).toBe(action === 'Revert file' ? '' : 'R  a.txt -> moved.txt');
    expect(await read(action === 'Revert file' ? 'a.txt' : 'moved.txt')).toBe('a');
  },
);

it("shows why git can't stage a file, and keeps the file's changes", async () => {
  const { actOn, read, folder } = await open();
  const kill = await startCommitThatKeepsIndexLocked(folder);
  actOn('a.txt', 'Stage file');
  await screen.findByText(/is changing this repository/);
  expect(await read('a.txt')).toBe('changed');
  screen.getByText('3 files');
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss' }));
  await kill();
  // Retry, because another git process may still hold the repository's lock.
  await waitFor(() => {
    // The click takes effect later, so an attempt that clicks still fails, and a later attempt
    // sees the new count.
    const isStaged = screen.queryByText('2 files') !== null;
    if (!isStaged) actOn('a.txt', 'Stage file');
    expect(isStaged).toBe(true);
  });
});

it('shows no files of the previous checkout after another one was opened', async () => {
  const { page, drawn } = await open();
  page.rerender(drawn(null));
  await waitFor(() => expect(screen.queryByText('3 files')).toBeNull());
  screen.getByText('No active project. Diff requires a checked-out repository.');
});

it('says that a file is not shown because there are too many new ones, instead of calling it empty', async () => {
  // The empty file's section has `---` and `+++` lines, while the other two end after the mode
  // line. That is the only difference between them besides the names.
  const section = (path: string, rest: string) =>
    `diff --git a/${path} b/${path}\nnew file mode 100644\n${rest}`;
  const untrackedPaths = ['empty', 'packages.js', 'others.js'];
  const diff = [
    section('empty', '--- /dev/null\n+++ b/empty\n'),
    section('packages.js', ''),
    section('others.js', ''),
  ].join('');
  // Three sections are needed, because `open` waits for “3 files” with this answer too.
  await open({ getGitDiff: async () => ({ success: true, diff, untrackedPaths }) });
  const notes = [...document.querySelectorAll('.diff-card__note')].map((note) => note.textContent);
  // `getVisibleCardRange` returns [0, 2] for a scroll window of height 0 at the top, which fits
  // two notes for three files.
  expect(notes).toEqual([
    'No textual changes.',
    'Not shown, because there are too many new files. Open this file in “Changes”.',
  ]);
});
