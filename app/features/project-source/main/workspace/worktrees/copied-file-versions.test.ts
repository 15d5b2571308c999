/*
 * Checks, in a temporary repository with one edited and one deleted file, that reads during a copy
 * match a direct read until a file changes.
 */
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { readVersionsOfCopiedFiles } from './copied-file-versions';
import { readVersionsOfUncommittedFiles } from './file-versions';

it('readVersionsOfCopiedFiles returns null if a file changes while the files are being copied', async () => {
  const project = await createTemporaryFolder(onTestFinished);
  await makeRepository(project);
  await setGitIdentity(project);
  for (const name of ['begun.ts', 'gone.ts']) await commitFile(project, name, 'old');
  await writeFile(join(project, 'begun.ts'), 'half done');
  await rm(join(project, 'gone.ts'));
  const commit = await runGit(['rev-parse', 'HEAD'], project);
  const names = ['begun.ts', 'gone.ts'];
  let finishCopy = () => {};
  const copied = new Promise<void>((resolve) => {
    finishCopy = resolve;
  });
  const read = (whenThere?: Promise<void>) =>
    readVersionsOfCopiedFiles(project, names, { commit, whenCopied: whenThere });

  // Must hash the files before the write below. Otherwise both of its hashes would match, and it
  // would return versions instead of null.
  const late = read(copied);
  const versions = await readVersionsOfUncommittedFiles(project, names);
  expect([...versions.keys()]).toEqual(names);
  expect(await Promise.all([read(), read()])).toEqual([versions, versions]);
  // Both texts have 9 characters, so the size stays the same and only the file's timestamps reveal
  // the change.
  await writeFile(join(project, 'begun.ts'), 'more done');
  finishCopy();
  expect(await late).toBeNull();
  // The new state has another hash, so this read can't reuse the earlier result.
  expect(await read()).not.toEqual(versions);
});
