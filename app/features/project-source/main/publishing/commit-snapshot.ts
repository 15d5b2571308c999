import { createHash } from 'node:crypto';
import { createReadStream, type Stats } from 'node:fs';
import { lstat, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { mapWithConcurrency } from '../../../../../base/common/map-with-concurrency';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  getCheckoutRoot,
  readCurrentBranch,
  returnOnGitError,
  runGit,
  splitAtNul,
} from '../../../../../base/node/git';
import { createNestedRepositoryMessage } from './nested-repositories';

const FILES_AT_ONCE = 16;
const LIST_CHANGED = ['diff', '--no-renames', '--ignore-submodules=dirty', '--name-only', '-z'];

/** Returns a string that changes with a file's content, or with the target of a symbolic link. */
async function hashContent(path: Buffer, status: Stats): Promise<string> {
  const hash = createHash('sha256');
  if (status.isSymbolicLink()) hash.update(await readlink(path, 'buffer'));
  else await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

/** Returns a string that changes whenever a file is written, without reading the file, which may be large. */
export const getSizeAndTime = async (_path: Buffer, { size, mtimeMs }: Stats): Promise<string> =>
  `${size} ${mtimeMs}`;

/**
 * Returns a string that changes with a file's content and mode, or with a submodule's commit. The name is a Latin-1
 * string, because file names may contain bytes that aren't valid UTF-8.
 */
async function versionOf(
  root: string,
  name: string,
  isNew: boolean,
  describeContent = hashContent,
): Promise<string> {
  const bytes = Buffer.from(name, 'latin1');
  const path = Buffer.concat([Buffer.from(join(root, '/')), bytes]);
  const status = await lstat(path);
  if (status.isDirectory()) {
    if (isNew) throw new Error(createNestedRepositoryMessage(bytes.toString().replace(/\/$/, '')));
    return runGit(['rev-parse', '--verify', 'HEAD'], path.toString());
  }
  return `${status.mode} ${await describeContent(path, status)}`;
}

/**
 * Lists all files with uncommitted changes. Each name comes with a string that changes with the file's content, and is
 * empty for a deleted file.
 */
export async function listUncommittedFileVersions(
  root: string,
  describeContent = hashContent,
): Promise<[name: string, version: string][]> {
  const git = (...args: string[]) =>
    runGit(args, root, {
      preserveOutput: true,
      maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
      encoding: 'latin1',
    });
  const [deleted, changed, untracked] = await Promise.all([
    git(...LIST_CHANGED, '--diff-filter=D', 'HEAD', '--'),
    git(...LIST_CHANGED, '--diff-filter=d', 'HEAD', '--'),
    git('ls-files', '--others', '--exclude-standard', '-z'),
  ]);
  const names = [...splitAtNul(changed), ...splitAtNul(untracked)];
  const versions = await mapWithConcurrency(
    FILES_AT_ONCE,
    names,
    async (name): Promise<[string, string]> => [
      name,
      await versionOf(root, name, false, describeContent),
    ],
  );
  return [...versions, ...splitAtNul(deleted).map((name): [string, string] => [name, ''])];
}

/**
 * Returns a hash of everything that a commit of the checkout would contain now. Fails if git's output is too long to
 * read, because changes in the rest would be missed.
 */
export async function readPublicationCommitSnapshot(checkout: string): Promise<string> {
  const root = getCheckoutRoot(checkout);
  const git = (...args: string[]) =>
    runGit(args, root, {
      preserveOutput: true,
      maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
      encoding: 'latin1',
    });
  const orEmpty = (answer: Promise<string>) => answer.catch(returnOnGitError(''));
  const current = await readCurrentBranch(root);
  const [index, deleted, changed, untracked, head, branch] = await Promise.all([
    git('ls-files', '--stage', '-z'),
    git(...LIST_CHANGED, '--diff-filter=D'),
    git(...LIST_CHANGED, '--diff-filter=d'),
    git('ls-files', '--others', '--exclude-standard', '-z'),
    current?.commit ?? orEmpty(git('rev-parse', '--verify', '--quiet', 'HEAD')),
    current?.ref ?? orEmpty(git('symbolic-ref', '--quiet', 'HEAD')),
  ]);
  const files = [
    ...splitAtNul(changed).map((name) => ({ name, isNew: false })),
    ...splitAtNul(untracked).map((name) => ({ name, isNew: true })),
  ];
  const versions = await mapWithConcurrency(FILES_AT_ONCE, files, async ({ name, isNew }) => [
    name,
    await versionOf(root, name, isNew),
  ]);
  return createHash('sha256')
    .update(JSON.stringify([head.trim(), branch.trim(), index, deleted, versions]))
    .digest('hex');
}

/** Throws if the changes to commit are no longer the same as when the hash `expected` was computed. */
export async function assertPublicationCommitSnapshot(
  root: string,
  expected: unknown,
): Promise<void> {
  if (typeof expected !== 'string' || !/^[0-9a-f]{64}$/.test(expected)) {
    throw new Error('A valid inspected commit snapshot is required.');
  }
  const current = await readPublicationCommitSnapshot(root);
  if (current !== expected) {
    throw new Error(
      'The changes moved since inspection. Inspect the current diff before committing.',
    );
  }
}

/**
 * Calls `inspect` to read the uncommitted changes, and returns its result with a hash of these changes. Fails if the
 * files change while `inspect` runs.
 */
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

/**
 * Drafts a commit message. Fails if the files were changed in the meantime, because the message may not describe them
 * correctly.
 */
export async function draftCommitMessageUnlessFilesChange(
  root: string,
  draftMessage: () => Promise<string>,
): Promise<string> {
  const snapshotBefore = await readPublicationCommitSnapshot(root);
  const message = await draftMessage();
  const snapshotAfter = await readPublicationCommitSnapshot(root);
  if (snapshotAfter !== snapshotBefore) {
    throw new Error(
      'The changes moved while the commit message was drafted. Retry to draft the current diff.',
    );
  }
  return message;
}
