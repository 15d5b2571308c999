import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { mapWithConcurrency } from '../../../../../base/common/map-with-concurrency';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  readCurrentBranch,
  returnOnGitError,
  runGit,
  splitAtNul,
  topLevelOf,
} from '../../../../../base/node/git';
import { refusalOfInnerRepository } from './inner-repository';

const FILES_AT_ONCE = 16;
const LIST_CHANGED = ['diff', '--no-renames', '--ignore-submodules=dirty', '--name-only', '-z'];

/** What a commit would hold of a file that is there. Its name comes as bytes, which need not be text. */
async function versionOf(root: string, name: string, isNew: boolean): Promise<string> {
  const bytes = Buffer.from(name, 'latin1');
  const path = Buffer.concat([Buffer.from(join(root, '/')), bytes]);
  const status = await lstat(path);
  if (status.isDirectory()) {
    if (isNew) throw new Error(refusalOfInnerRepository(bytes.toString().replace(/\/$/, '')));
    return runGit(['rev-parse', '--verify', 'HEAD'], path.toString());
  }
  const hash = createHash('sha256');
  if (status.isSymbolicLink()) hash.update(await readlink(path, 'buffer'));
  else await pipeline(createReadStream(path), hash);
  return `${status.mode} ${hash.digest('hex')}`;
}

/** All that lies open in a checkout, staged or not, with what a commit would hold of it; nothing of what is gone. */
export async function listOpenVersions(root: string): Promise<[name: string, version: string][]> {
  const git = (...args: string[]) =>
    runGit(args, root, {
      preserveOutput: true,
      maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
      encoding: 'latin1',
    });
  const [gone, changed, others] = await Promise.all([
    git(...LIST_CHANGED, '--diff-filter=D', 'HEAD', '--'),
    git(...LIST_CHANGED, '--diff-filter=d', 'HEAD', '--'),
    git('ls-files', '--others', '--exclude-standard', '-z'),
  ]);
  const names = [...splitAtNul(changed), ...splitAtNul(others)];
  const versions = await mapWithConcurrency(
    FILES_AT_ONCE,
    names,
    async (name): Promise<[string, string]> => [name, await versionOf(root, name, false)],
  );
  return [...versions, ...splitAtNul(gone).map((name): [string, string] => [name, ''])];
}

/**
 * One text for all that a commit of the checkout would hold now. What cannot be read whole fails:
 * a change past the end of a cut output would be committed unseen.
 */
export async function readPublicationCommitSnapshot(checkout: string): Promise<string> {
  const root = topLevelOf(checkout);
  const git = (...args: string[]) =>
    runGit(args, root, {
      preserveOutput: true,
      maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
      encoding: 'latin1',
    });
  const orNothing = (answer: Promise<string>) => answer.catch(returnOnGitError(''));
  const written = await readCurrentBranch(root);
  const [index, deleted, changed, others, head, branch] = await Promise.all([
    git('ls-files', '--stage', '-z'),
    git(...LIST_CHANGED, '--diff-filter=D'),
    git(...LIST_CHANGED, '--diff-filter=d'),
    git('ls-files', '--others', '--exclude-standard', '-z'),
    written?.commit ?? orNothing(git('rev-parse', '--verify', '--quiet', 'HEAD')),
    written?.ref ?? orNothing(git('symbolic-ref', '--quiet', 'HEAD')),
  ]);
  const files = [
    ...splitAtNul(changed).map((name) => ({ name, isNew: false })),
    ...splitAtNul(others).map((name) => ({ name, isNew: true })),
  ];
  const versions = await mapWithConcurrency(FILES_AT_ONCE, files, async ({ name, isNew }) => [
    name,
    await versionOf(root, name, isNew),
  ]);
  return createHash('sha256')
    .update(JSON.stringify([head.trim(), branch.trim(), index, deleted, versions]))
    .digest('hex');
}

export async function assertPublicationCommitSnapshot(
  root: string,
  expected: unknown,
): Promise<void> {
  if (typeof expected !== 'string' || !/^[0-9a-f]{64}$/.test(expected)) {
    throw new Error('A valid inspected commit snapshot is required.');
  }
  if ((await readPublicationCommitSnapshot(root)) !== expected) {
    throw new Error(
      'The changes moved since inspection. Inspect the current diff before committing.',
    );
  }
}

/** What somebody sees of the changes, with the text by which a commit can be held to it. */
export async function readPublicationCommitInspection<Inspection extends object>(
  root: string,
  inspect: () => Promise<Inspection>,
): Promise<Inspection & { commitSnapshot: string; commitHead: string }> {
  const commitSnapshot = await readPublicationCommitSnapshot(root);
  const inspection = await inspect();
  const commitHead = await runGit(['rev-parse', '--revs-only', 'HEAD'], root);
  await assertPublicationCommitSnapshot(root, commitSnapshot);
  return { ...inspection, commitSnapshot, commitHead };
}

/** A drafted message counts only for the changes that it was made for. */
export async function draftForStillChanges(
  root: string,
  draft: () => Promise<string>,
): Promise<string> {
  const before = await readPublicationCommitSnapshot(root);
  const message = await draft();
  if ((await readPublicationCommitSnapshot(root)) === before) return message;
  throw new Error(
    'The changes moved while the commit message was drafted. Retry to draft the current diff.',
  );
}
