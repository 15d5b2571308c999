/*
 * Checks which open files in a chat's worktree count as the user's own, and what happens when they
 * are taken out. The setup leaves a project with uncommitted work, adds a linked worktree and lets
 * the chat take over that state. The tests then edit, stage or commit on either side and compare
 * the names found, git's status and the files on disk. Each test title continues a sentence whose
 * subject is the user's own files. Tests that need more files to come along must rebuild the
 * worktree after writing them to the project.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { excludeFromGit } from '../../../../../../base/node/git';
import { runGit } from '../../../../../../base/node/git/patient-git-fixture';
import { commitFile, makeFolder, makeRepository, setGitIdentity } from '../../project-fixture';
import { findCommittedOwnFiles } from './committed-own-files';
import { findOwnFiles, listOwnFiles, removeOwnFiles } from './own-files';
import { takeOverState } from './take-over-state';

let project: string;
let chat: string;
const write = (folder: string, name: string, text: string) => writeFile(join(folder, name), text);
/**
 * `-uall` names untracked files one by one, so a new folder shows as notes/mine.md and not just as
 * notes/.
 */
const statusOf = (folder: string) => runGit(['status', '--porcelain', '-uall'], folder);
const namesOf = async () => [...(await listOwnFiles(chat)).keys()].sort();
/** All that is his, as it lies there now. */
async function remove() {
  const own = await findOwnFiles(chat);
  // Passes on the versions just found. removeOwnFiles compares them with the disk again and
  // refuses if one differs.
  return removeOwnFiles(chat, new Map([...own].map(([name, { version }]) => [name, version])));
}

beforeEach(async () => {
  project = join(await makeFolder(onTestFinished), 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  // These three are in the commit, so the edits and the deletion below are open changes to known
  // files. The note and .env have never been committed.
  for (const name of ['begun.ts', 'gone.ts', 'page.ts']) await commitFile(project, name, 'old');
  await write(project, 'begun.ts', 'half done');
  await write(project, 'page.ts', 'half done');
  await rm(join(project, 'gone.ts'));
  await mkdir(join(project, 'notes'));
  await write(project, 'notes/mine.md', 'private');
  await write(project, '.env', 'KEY=1');
  chat = join(`${project}-vostrel-worktrees`, 'chat');
  // `--no-checkout` leaves the new folder without the project's files, so what lies there
  // afterwards comes from takeOverState.
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-b', 'chat', chat], project);
  await takeOverState(project, chat);
  // Comes after the takeover on purpose: .env has already reached the chat and is ignored only
  // from now on. That is why it is missing from the names expected below, although it lies there
  // unchanged.
  await excludeFromGit(project, ['.env']);
});

it('are those that nobody has changed in the chat, but for what no commit takes along', async () => {
  expect(await namesOf()).toEqual(['begun.ts', 'gone.ts', 'notes/mine.md', 'page.ts']);
  await write(chat, 'page.ts', 'done');
  await write(chat, 'new.ts', 'new');
  // What is staged is the chat's, too.
  await write(chat, 'begun.ts', 'done');
  await runGit(['add', 'begun.ts', 'notes'], chat);
  // On disk begun.ts is again as it came, but the index still holds 'done'. listUntouched compares
  // the staged version too, so the file remains the chat's. The note was staged unchanged and
  // still counts as the user's.
  await write(chat, 'begun.ts', 'half done');
  expect(await namesOf()).toEqual(['gone.ts', 'notes/mine.md']);
  await runGit(['commit', '-qm', 'Notes', 'notes'], chat);
  expect(await namesOf()).toEqual(['gone.ts']);
  expect(await listOwnFiles(project)).toEqual(new Map());
});

it('leave the chat without a trace, and its own work as it is', async () => {
  await write(chat, 'page.ts', 'done');
  await write(chat, 'new.ts', 'new');
  await runGit(['add', 'new.ts', 'notes'], chat);
  const before = await statusOf(project);
  // Null because nothing had to be put aside: the project still has the same version of every file
  // that was removed.
  expect(await remove()).toBeNull();
  expect(await statusOf(chat)).toBe('A  new.ts\n M page.ts');
  expect(await readdir(chat)).not.toContain('notes');
  expect(await readFile(join(chat, '.env'), 'utf8')).toBe('KEY=1');
  expect([await statusOf(project), await runGit(['stash', 'list'], project)]).toEqual([before, '']);
});

it('leave a chat also where it has made plain files of a submodule', async () => {
  const part = join(chat, 'part');
  await mkdir(part);
  await makeRepository(part);
  await runGit(['add', 'part'], chat);
  await runGit(['commit', '-qm', 'Part', 'part'], chat);
  // Without its .git folder, `part` is added as plain files. The index then lacks the submodule
  // entry that HEAD has, which gives the deletion and the addition in the status below.
  await rm(join(part, '.git'), { recursive: true });
  await runGit(['rm', '-q', '--cached', 'part'], chat);
  await runGit(['add', 'part'], chat);
  expect(await remove()).toBeNull();
  expect(await statusOf(chat)).toBe('D  part\nA  part/readme.md');
});

it('are put aside where the project has them no more, and not in its stash', async () => {
  await write(project, 'begun.ts', 'more');
  await rm(join(project, 'notes/mine.md'));
  const before = await statusOf(project);
  const kept = await remove();
  // Only two of the four are lost. page.ts is still the same in the project, and gone.ts is a
  // deletion, which leaves no content to keep.
  expect(kept?.names.sort()).toEqual(['begun.ts', 'notes/mine.md']);
  expect(await statusOf(chat)).toBe('');
  expect([await statusOf(project), await runGit(['stash', 'list'], project)]).toEqual([before, '']);
  await runGit(['stash', 'apply', '-q', kept?.commit ?? ''], chat);
  // Porcelain status has two columns before the name, so an unstaged change reads ' M begun.ts'.
  // The blank is missing here because it opens the whole output, which arrives trimmed.
  expect(await statusOf(chat)).toBe('M begun.ts\nA  notes/mine.md');
  expect(await readFile(join(chat, 'begun.ts'), 'utf8')).toBe('half done');
});

const LINES = Array.from({ length: 20 }, (_, place) => `Thought ${place}`);

it('are also what he has never committed, wherever and however the agent has left it', async () => {
  await write(project, 'notes/long.md', LINES.join('\n'));
  await write(project, 'empty.md', '');
  // The new notes come along only with a fresh takeover. Removing the worktree leaves its branch
  // behind, so `-B` resets `chat` where `-b` would fail.
  await runGit(['worktree', 'remove', '--force', chat], project);
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-B', 'chat', chat], project);
  await takeOverState(project, chat);
  await rm(join(project, 'notes/long.md'));
  // The commit has page.ts, so once edited it is simply the chat's work. Only files that the
  // commit lacks are examined as reworked ones.
  await write(chat, 'page.ts', 'formatted');
  await write(chat, 'new.ts', 'new');
  // Equal in content to the carried empty.md, yet it must not pass for a copy of it.
  await write(chat, 'also-empty.ts', '');
  await write(chat, 'notes/mine.md', '# private');
  await write(chat, 'copy.md', 'private');
  await mkdir(join(chat, 'docs'));
  await rm(join(chat, 'notes/long.md'));
  // A heading replaces the first two of the 20 lines. The other 18 remain, which must be enough to
  // recognize the note under its new name.
  await write(chat, 'docs/long.md', ['# Thoughts', ...LINES.slice(2)].join('\n'));
  await runGit(['add', 'docs'], chat);
  const own = await findOwnFiles(chat);
  const reworked = [...own].filter(([, { isReworked }]) => isReworked).map(([name]) => name);
  // `sort()` orders the array in place, and the comparison after the removal relies on that order.
  expect(reworked.sort()).toEqual(['copy.md', 'docs/long.md', 'notes/mine.md']);
  expect(await namesOf()).toEqual(['begun.ts', 'empty.md', 'gone.ts']);

  expect((await remove())?.names.sort()).toEqual(reworked);
  expect(await statusOf(chat)).toBe('M page.ts\n?? also-empty.ts\n?? new.ts');
  expect(await readFile(join(project, 'notes/mine.md'), 'utf8')).toBe('private');

  // What went along with his yes is the chat's from then on.
  await write(chat, 'empty.md', '');
  await runGit(['add', 'empty.md'], chat);
  await runGit(['commit', '-qm', 'Yes'], chat);
  await write(chat, 'empty.md', 'by the agent');
  expect([...(await findOwnFiles(chat)).keys()]).toEqual([]);
});

it('are none that an agent writes as the project writes all of their kind, also once they are gone', async () => {
  // For two fruits the lines differ only in the last word, so files made this way look alike
  // without being copies.
  const shelf = (fruit: string, count = 9) =>
    Array.from({ length: count }, (_, n) => `Count shelf ${n} of the shop, then its ${fruit}.\n`);
  await mkdir(join(project, 'shelves'));
  await commitFile(project, 'shelves/plums.md', shelf('plums').join(''));
  await write(project, 'shelves/apples.md', shelf('apples').join(''));
  await runGit(['worktree', 'remove', '--force', chat], project);
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-B', 'chat', chat], project);
  await takeOverState(project, chat);
  await rm(join(chat, 'shelves/apples.md'));
  // Close to the deleted apples.md, but just as close to the committed plums.md. It therefore
  // counts as the project's usual wording and not as the user's text.
  await write(chat, 'shelves/pears.md', shelf('pears').join(''));
  // Six apple lines under a new heading. Joining with '- ' turns all but the first into list
  // items, so the text is moved and reformatted at once.
  await write(
    chat,
    'moved.md',
    `Stock in March, to be counted by Anna and Tom:\n${shelf('apples', 6).join('- ')}`,
  );
  const reworked = [...(await findOwnFiles(chat))].filter(([, { isReworked }]) => isReworked);
  expect(reworked.map(([name]) => name)).toEqual(['moved.md']);
  // What the chat has committed is no pattern of the project's.
  await runGit(['add', 'moved.md', 'shelves'], chat);
  await runGit(['commit', '-qm', 'Shelves'], chat);
  const commit = await runGit(['rev-parse', 'HEAD'], chat);
  const committed = (await findCommittedOwnFiles(chat, [commit])).get(commit) ?? [];
  expect(committed.map(({ name }) => name)).toEqual(['moved.md']);
});

it('stay where somebody changes them just now', async () => {
  // Taken before the agent writes, so this map holds an outdated version of the note.
  const own = await listOwnFiles(chat);
  await write(chat, 'notes/mine.md', 'by the agent');
  await expect(removeOwnFiles(chat, own)).rejects.toThrow('have changed meanwhile');
  expect(await readFile(join(chat, 'notes/mine.md'), 'utf8')).toBe('by the agent');
  // The other three are still there: removeFiles compares all versions before it changes the
  // worktree, so one mismatch keeps everything in place.
  expect(await namesOf()).toEqual(['begun.ts', 'gone.ts', 'page.ts']);
});
