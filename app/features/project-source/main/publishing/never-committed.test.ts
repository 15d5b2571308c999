/*
 * Runs real Git commands in a temporary repository to check that a new .env file which a commit
 * holds back disappears from both the publish state and the staged diff, although it stays in the
 * index. The end of the same test shows the limit: a .env file that Git already tracks is still
 * reported.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { commitWithoutNewEnvFiles } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import { readGitDiffList } from '../workspace/diffs/git-diffs';
import { readGitPublishState } from './publish-state';

it('after a commit has left out a staged file with secrets, the file is no longer listed as a change', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  await makeRepository(folder);
  await setGitIdentity(folder);
  const git = (...args: string[]) => runGit(args, folder);
  await commitFile(folder, '.env.production', 'PUBLIC=1');
  await writeFile(join(folder, '.env.test'), 'KEY=secret');
  await writeFile(join(folder, 'page.html'), 'new');
  await git('add', '-A');
  const shown = async () => [
    (await readGitPublishState(folder)).changedFiles,
    (await readGitDiffList(folder, 'unstaged', [folder])).staged?.files.map(({ path }) => path),
  ];
  const both = ['.env.test', 'page.html'];
  expect(await shown()).toEqual([both, both]);
  await commitWithoutNewEnvFiles(folder, () => git('commit', '-qm', 'Page'));
  // The commit took page.html only. The file remains staged as an addition, so an empty change
  // list can't come from a clean index.
  expect(await git('status', '--short')).toBe('A  .env.test');
  expect(await shown()).toEqual([[], []]);

  // Tracked since the first commit, this file is staged as modified, not as added.
  await writeFile(join(folder, '.env.production'), 'PUBLIC=2');
  await git('add', '-A');
  expect(await shown()).toEqual([['.env.production'], ['.env.production']]);
});
