import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import {
  type HostedProject,
  openHostedProject,
} from '../../../../../local/cloud/git-host/git-host-fixture';
import { startTestService, type TestService } from '../../../../../local/cloud/test-service';
import { manageCheckout } from '../custody/managed-checkout-fixture';
import { tellOfMerge, updateProjectFolder } from './update-project-folder';

let service: TestService;
let project: HostedProject;
let git: HostedProject['git'];
let folder: string;
let chat: string;
let first: string;
let merged: string;

beforeAll(async () => {
  service = await startTestService();
  project = await openHostedProject(await service.signIn('host'), 'shop');
  ({ git, work: folder } = project);
  await manageCheckout(project);
  first = await project.commit('a.txt', 'first');
  merged = await project.commit('a.txt', 'merged');
  await git('push', '--quiet', 'origin', 'main');
  chat = join(project.folder, 'chat');
  await git('worktree', 'add', '--quiet', '-b', 'chat', chat, first);
});
beforeEach(async () => {
  await git('checkout', '--quiet', '--force', 'main');
  await git('reset', '--quiet', '--hard', first);
});
afterAll(async () => {
  await project.remove();
  await service.close();
});

const update = () => updateProjectFolder(chat, 'main');
const head = () => git('rev-parse', 'HEAD');

it('has the work that was merged', async () => {
  await writeFile(join(folder, 'own.txt'), 'not ready');
  expect(tellOfMerge('Merged PR #7.', await update())).toBe('Merged PR #7.');
  expect(await head()).toBe(merged);
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('merged');
});

it.each<[string, () => Promise<unknown>, string]>([
  [
    'changes to the same file',
    () => writeFile(join(folder, 'a.txt'), 'own'),
    'Commit your changes there, then run git merge origin/main.',
  ],
  ['commits of its own', () => project.commit('own.txt', 'own'), 'then run git merge origin/main.'],
  [
    'another branch',
    () => git('checkout', '--quiet', '-B', 'other'),
    'it is on the branch other. Switch it to main, then run git merge origin/main.',
  ],
])('stays as it is with %s, and says how to go on', async (_name, change, told) => {
  await change();
  const before = [await head(), await git('status', '--porcelain'), await git('diff')];
  expect(tellOfMerge('Merged PR #7.', await update())).toContain(told);
  expect([await head(), await git('status', '--porcelain'), await git('diff')]).toEqual(before);
});
