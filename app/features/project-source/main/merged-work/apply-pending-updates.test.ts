/*
 * Checks, with real git processes and a hosted remote, that commits merged on the host still reach
 * the project folder when the first update was interrupted. The remote's main holds a commit with
 * thousands of new files, and before each test the folder is put back to the commit before it,
 * with an unrelated uncommitted edit and main recorded as a branch to pull. A test then disturbs
 * git, runs the update, and compares the messages to the user, HEAD, the status and the recorded
 * branches. Folder and remote are shared, so a test that switches branches or changes the remote
 * address must undo this.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextRound, setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { makeIndexLockLookStale } from '../../../../../base/node/git/unfinished-commit-fixture';
import type { HostedProject } from '../../../../../local/cloud/git-host/git-host-fixture';
import {
  createProjectOnVostrelGit,
  type ProjectOnVostrelGit,
} from '../host-actions/hosted-chat-fixture';
import { pullMergedCommits } from './apply-pending-updates';
import { listBranchesToPull, recordBranchToPull } from './pending-updates';

/** Enough files to keep git busy while the test kills it. */
const FILES = 3000;

let hosted: ProjectOnVostrelGit;
let project: HostedProject;
let git: HostedProject['git'];
let folder: string;
let first: string;
let merged: string;
let told: string[];

beforeAll(async () => {
  hosted = await createProjectOnVostrelGit();
  ({ project } = hosted);
  ({ git, work: folder } = project);
  first = await project.commit('own.txt', 'as committed');
  await mkdir(join(folder, 'new'));
  const names = Array.from({ length: FILES }, (_, number) => join(folder, 'new', `${number}`));
  await Promise.all(names.map((name) => writeFile(name, name.repeat(100))));
  await git('add', '-A');
  merged = await project.commit('a.txt', 'merged');
  await git('push', '--quiet', 'origin', 'main');
});
beforeEach(async () => {
  told = [];
  // Removes what the previous test left behind. The reset must come before own.txt is written, or
  // it would discard that edit, and `clean` needs `-d` because a killed merge can leave the
  // untracked folder `new`.
  await git('reset', '--quiet', '--hard', first);
  await git('clean', '--quiet', '-fd');
  await writeFile(join(folder, 'own.txt'), 'changed since');
  // `pullMergedCommits` looks at recorded branches alone, so without this entry it would return
  // without fetching anything.
  await recordBranchToPull(folder, 'main');
});
afterAll(() => hosted.close());

const follow = () => pullMergedCommits(folder, (message) => told.push(message));

async function expectFollowed() {
  expect(told).toEqual([]);
  expect(await git('rev-parse', 'HEAD')).toBe(merged);
  // An unstaged change is printed as " M own.txt", and the `git` helper trims the leading space. A
  // single line also means that no merged file is missing, incomplete or untracked.
  expect(await git('status', '--porcelain')).toBe('M own.txt');
  expect(await readFile(join(folder, 'own.txt'), 'utf8')).toBe('changed since');
  expect(await listBranchesToPull(folder)).toEqual([]);
}

/** Kills git some time after it has begun to write the merged files. */
async function killGitDuringMerge(afterMs: number, ...settings: string[]): Promise<void> {
  // Fetches first, so that the merge needs no network and the delay counts from the first written
  // files.
  await git('fetch', '--quiet');
  const args = [...settings, 'merge', '--quiet', '--ff-only', 'origin/main'];
  // `detached` gives git its own process group. The negative process ID below then kills its
  // children too, such as the filter's `sleep`.
  const child = spawn('git', args, { cwd: folder, detached: true });
  // Listens before the loop starts, because git may exit during the loop and the event would be
  // missed.
  const ended = once(child, 'exit');
  while (!existsSync(join(folder, 'new')) && child.exitCode === null) await nextRound();
  await sleep(afterMs);
  if (child.exitCode === null) process.kill(-Number(child.pid), 'SIGKILL');
  await ended;
  await makeIndexLockLookStale(folder).catch(() => {});
}

it('the project folder gets merged changes later if the application was closed after the merge', async () => {
  await follow();
  await expectFollowed();
});

it('the project folder gets merged changes before the next chat starts', async () => {
  const { git: place } = await hosted.begin().run('project.ensure_coding_worktree');
  expect(await readFile(join(place.resolved_project_path, 'a.txt'), 'utf8')).toBe('merged');
  await expectFollowed();
});

it.each([0, 3, 6, 12])(
  'the project folder gets merged changes even if git was killed %i ms after it had started to write them',
  async (ms) => {
    await killGitDuringMerge(ms);
    await follow();
    await expectFollowed();
  },
);

it('the user is told only once that uncommitted changes prevent the update of the project folder', async () => {
  // This git filter makes checking out the last file slow, so that the test can kill git while it is running.
  const attributes = join(project.folder, 'attributes');
  // Git orders paths by their bytes, not as numbers, so "new/999" comes after "new/2999".
  await writeFile(attributes, '/new/999 filter=held\n');
  const held = ['filter.held.smudge=sleep 600', `core.attributesFile=${attributes}`];
  await killGitDuringMerge(0, ...held.flatMap((setting) => ['-c', setting]));
  // This text matches neither the old commit, which lacks a.txt, nor the merged one, so it can't
  // pass for a remnant of the killed merge.
  await writeFile(join(folder, 'a.txt'), 'mine');
  await follow();
  await follow();
  // If git was killed while it was writing a file, the message also asks the user to move this incomplete file.
  expect(told).toEqual([
    expect.stringMatching(
      /^Changes were merged into main in work\. .* it has uncommitted changes to .* (?:Then commit any other changes, and|Commit any uncommitted changes in the project folder, then) run git merge origin\/main\.$/,
    ),
  ]);
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('mine');
  expect(await git('rev-parse', 'HEAD')).toBe(first);
});

it('the user is told about merged changes only if the local main branch lacks them', async () => {
  await git('fetch', '--quiet');
  await git('switch', '--quiet', '--create', 'other');
  // Main can be moved by force here because `other` is checked out. It now contains the remote
  // commit, so `hasNewCommits` returns false and the entry is dropped without a message.
  await git('branch', '--force', 'main', 'origin/main');
  await follow();
  expect([told, await listBranchesToPull(folder)]).toEqual([[], []]);
  await git('branch', '--force', 'main', first);
  await recordBranchToPull(folder, 'main');
  await follow();
  expect(told).toEqual([
    expect.stringContaining('it is on the branch other. To merge the new commits into other, run'),
  ]);
  // Otherwise the next reset would move `other` instead of main.
  await git('switch', '--quiet', 'main');
});

it("updating the project folder after a merge is retried if the git server didn't respond", async () => {
  const url = await git('config', 'remote.origin.url');
  // Points to a repository that can't be fetched. `hasNewCommits` then returns null, which turns
  // "were merged" into "may have been merged", and the branch stays recorded for the second call.
  await git('config', 'remote.origin.url', url.replace('proj_', 'none_'));
  await follow();
  expect(told).toEqual([expect.stringMatching(/^Changes may have been merged into main in work/)]);
  await git('config', 'remote.origin.url', url);
  told = [];
  await follow();
  await expectFollowed();
});
