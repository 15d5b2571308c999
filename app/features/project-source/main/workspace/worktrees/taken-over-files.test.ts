import { execFile } from 'node:child_process';
import fs from 'node:fs';
import { appendFile, mkdir, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/patient-git-fixture';
import { makeFolder, makeRepository, setGitIdentity } from '../../project-fixture';
import { noteBranchBase } from '../branch-base';
import { findOwnCommits } from '../own-commits';
import { noteBegunFiles } from './begun-files';
import { noteAgreed, readCarriedChanges } from './carried-changes';
import { findOwnFiles } from './own-files';
import { takeOverState } from './take-over-state';

const OWN = ['long.md', 'notes.md', 'same.md'];
const LINES = Array.from({ length: 30 }, (_, n) => `My own thought ${n * 7} of the shop\n`);
/** In the second of the other chat's commits they would have the same author. */
const COMMIT = 'git add -A; git commit -q --allow-empty --date 2040-01-01T00:00Z -m Work';

let project: string;
const inProject = (...args: string[]) => runGit(args, project);
const pathOf = (name: string) => join(`${project}-vostrel-worktrees`, name);
const inChat = (name: string, script: string) =>
  promisify(execFile)('sh', ['-ec', script], { cwd: pathOf(name) });

async function begin(name: string): Promise<void> {
  const branch = `vostrel/${name}`;
  await inProject('worktree', 'add', '-q', '--no-checkout', '-b', branch, pathOf(name));
  await noteBranchBase(project, branch, 'main');
  await takeOverState(project, pathOf(name));
}

const listOpen = async (name: string) => [...(await findOwnFiles(pathOf(name))).keys()].sort();
async function listCommitted(name: string) {
  const { commits } = await findOwnCommits(pathOf(name));
  const files = commits.flatMap((commit) => commit.files ?? []);
  return [...new Set(files.map((file) => file.name))].sort();
}

/** The files of a user who has them no more have come along to a chat, whose agent has committed them in other words. */
beforeEach(async () => {
  const folder = await makeFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  await runGit(['clone', '-q', '--bare', project, 'origin.git'], folder);
  await inProject('remote', 'add', 'origin', join(folder, 'origin.git'));
  await inProject('fetch', '-q');
  for (const name of OWN) await writeFile(join(project, name), `Private ${name}`);
  await writeFile(join(project, 'long.md'), LINES.join(''));
  await begin('first');
  await inChat('first', `echo "Other words" > notes.md; echo "By the agent" > page.ts; ${COMMIT}`);
  await inChat('first', `echo "And others" > notes.md; echo "More" >> long.md; ${COMMIT}`);
});

const removeOwn = async () => {
  for (const name of OWN) await rm(join(project, name));
};

it.each([
  ['merged', 'git merge -q --no-ff --no-edit vostrel/first', 'true'],
  ['picked', 'git cherry-pick main..vostrel/first', 'rm -r ../first'],
  [
    'squashed',
    'git merge -q --squash vostrel/first',
    'git worktree remove ../first; git branch -qD vostrel/first',
  ],
  [
    'checked out',
    'git checkout -q vostrel/first -- .',
    'rm -r ../first; git worktree prune; git gc -q --prune=now',
  ],
  ['applied', 'git diff main vostrel/first | git apply', 'git worktree remove ../first'],
  ['copied', 'cp ../first/*.md .', 'true'],
])('are the user’s where an agent has %s another chat’s work', async (_road, take, end) => {
  await removeOwn();
  await begin('next');
  await inChat('next', `echo own > own.ts; ${COMMIT}`);
  await inChat('next', take);
  await inChat('next', end);
  const isCommitted = /no-ff|pick/.test(take);
  expect(await listOpen('next')).toEqual(isCommitted ? [] : OWN);
  await inChat('next', COMMIT);
  expect(await listCommitted('next')).toEqual(OWN);
  const { commits } = await findOwnCommits(pathOf('next'));
  const origins = commits.flatMap(({ files = [] }) => files.map(({ origin }) => origin));
  await noteAgreed(pathOf('first'), origins);
  expect(await listCommitted('next')).toEqual([]);
});

it('are also those that the agent has moved, or changed once more', async () => {
  await removeOwn();
  await begin('next');
  await inChat('first', 'echo "Open words" > open.md; mv open.md same.md');
  await inChat('next', 'cp ../first/same.md .; git show vostrel/first:notes.md > moved.md');
  await inChat('next', 'git show vostrel/first:long.md | sed "s/^/- /" > long.md; echo > new.md');
  const found = ['long.md', 'moved.md', 'same.md'];
  expect(await listOpen('next')).toEqual(found);
  await inChat('next', COMMIT);
  expect(await listCommitted('next')).toEqual(found);
});

it('are also those that he has begun in the project’s folder since, and not what he has only tried there', async () => {
  await removeOwn();
  await begin('next');
  const files = { 'later.md': 'Later', 'long.md': LINES.join('') };
  for (const [name, text] of Object.entries(files)) await writeFile(join(project, name), text);
  await inChat('next', 'echo "By the agent" > page.ts; echo "Own words" > todo.md');
  await inChat('next', 'cp page.ts ../../shop; echo "Other words" > ../../shop/todo.md');
  // As a formatter that both have run.
  await inChat('next', 'sed -i "s/$/;/" ../../shop/readme.md; cp ../../shop/readme.md .');
  expect(await listOpen('next')).toEqual([]);
  await writeFile(join(project, 'readme.md'), 'Half done');
  await appendFile(join(project, '.git/info/exclude'), 'secret.md\n');
  await writeFile(join(project, 'secret.md'), 'Never sent');
  await inChat('next', 'cp ../../shop/later.md ../../shop/readme.md .; cp later.md moved.md');
  await inChat('next', 'cp ../../shop/secret.md public.md');
  await inChat('next', 'sed "s/^/- /" ../../shop/long.md > plan.md');
  const found = ['later.md', 'moved.md', 'plan.md', 'public.md', 'readme.md'];
  expect(await listOpen('next')).toEqual(found);
  await inChat('next', COMMIT);
  expect(await listCommitted('next')).toEqual(found);
});

it('are told from what he has tried there by who had it first, also once either has put another file in its place', async () => {
  await removeOwn();
  await begin('next');
  await writeFile(join(project, 'later.md'), LINES.join(''));
  await inChat('next', 'cp ../../shop/later.md .; seq 1000000 1000100 > page.ts');
  await inChat('next', 'echo Tried > readme.md; git commit -qam Readme');
  await noteBegunFiles(pathOf('next'));
  await inChat('next', 'cp readme.md ../../shop; echo "Gone on" > readme.md');
  await inChat(
    'next',
    'cp page.ts ../../shop; sed -i "s/50$/x/" page.ts; sed -i "s/14/15/" ../../shop/later.md',
  );
  expect(await listOpen('next')).toEqual(['later.md']);
  await inChat('next', `mv page.ts site.ts; ${COMMIT}`);
  expect(await listCommitted('next')).toEqual(['later.md']);
  await inChat('next', 'echo "Half done" > ../../shop/readme.md; cp ../../shop/readme.md copy.md');
  expect(await listOpen('next')).toEqual(['copy.md']);
});

it('are none that the project has by now, nor what an agent writes itself', async () => {
  await removeOwn();
  await inProject('merge', '-q', '--squash', 'vostrel/first');
  await inProject('commit', '-qm', 'Mine');
  await inProject('push', '-q', 'origin', 'main');
  await begin('next');
  await inChat(
    'next',
    'mkdir docs; git mv notes.md docs; cp long.md copy.md; echo "Page" > page.md',
  );
  expect(await listOpen('next')).toEqual([]);
  await inChat('next', COMMIT);
  expect(await listCommitted('next')).toEqual([]);
  await inProject('reset', '-q', '--hard', 'HEAD^');
  await begin('third');
  await inChat('third', 'echo "Notes of the agent" > notes.md; echo "By the agent" > page.ts');
  expect(await listOpen('third')).toEqual([]);
});

it('are known also on a disk that is read-only', async () => {
  await removeOwn();
  await begin('next');
  await inChat('next', 'cp ../first/notes.md .');
  const touch = vi.spyOn(fs, 'utimesSync').mockImplementation(() => {
    throw new Error('EROFS: read-only file system');
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    touch.mockRestore();
    syncBuiltinESMExports();
  });
  expect(await listOpen('next')).toEqual(['notes.md']);
  expect(touch).toHaveBeenCalled();
});

it('are none that programs write anew, once he has them no more', async () => {
  await removeOwn();
  const written = ['dist/page.js', 'yarn.lock'];
  await mkdir(join(project, 'dist'));
  for (const name of written) await writeFile(join(project, name), LINES.join('1.0.'));
  await writeFile(join(project, 'my-lock.md'), LINES.join('Lock '));
  await begin('next');
  await inChat('next', 'sed -i "s/thought/idea/" dist/page.js yarn.lock');
  expect(await listOpen('next')).toEqual(['dist/page.js', 'my-lock.md', 'yarn.lock']);
  for (const name of [...written, 'my-lock.md']) await rm(join(project, name));
  expect(await listOpen('next')).toEqual(['my-lock.md']);
  await begin('third');
  await inChat(
    'third',
    'cp -r ../next/dist ../next/yarn.lock .; sed -i "s/idea/thought/" yarn.lock',
  );
  expect(await listOpen('third')).toEqual([]);
  for (const name of ['next', 'third']) await inChat(name, COMMIT);
  expect([await listCommitted('next'), await listCommitted('third')]).toEqual([['my-lock.md'], []]);
});

it('are known by notes that lay in git’s folder of a worktree before, and outlast it for a while', async () => {
  const carried = await readCarriedChanges(pathOf('first'));
  const clone = join(project, '../clone');
  await runGit(['clone', '-q', project, clone], project);
  const former = join(`${clone}-vostrel-worktrees`, 'former');
  await runGit(['worktree', 'add', '-q', former], clone);
  const note = join(clone, '.git/worktrees/former/carried-changes');
  await writeFile(note, JSON.stringify([...carried]));
  expect([carried.size, await readCarriedChanges(former)]).toEqual([3, carried]);
  await runGit(['worktree', 'remove', former], clone);
  expect(await readCarriedChanges(former)).toEqual(carried);

  await removeOwn();
  await begin('next');
  await inChat('next', 'git merge -q --squash vostrel/first; git worktree remove ../first');
  expect(await listOpen('next')).toEqual(OWN);
  const longAgo = new Date(Date.now() - 100 * 24 * 60 * 60 * 1000);
  await utimes(join(project, '.git/vostrel-chats/first'), longAgo, longAgo);
  expect(await listOpen('next')).toEqual([]);
  expect(await readdir(join(project, '.git/vostrel-chats'))).not.toContain('first');
});
