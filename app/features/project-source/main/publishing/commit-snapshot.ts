import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  runGit,
  splitList,
  topLevelOf,
} from '../../../../../base/node/git';

const READ_TIMEOUT_MS = 60_000;

async function digestOf(path: string, isLink: boolean): Promise<string> {
  const hash = createHash('sha256');
  if (isLink) hash.update(await readlink(path, 'buffer'));
  else await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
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
      timeoutMs: READ_TIMEOUT_MS,
      maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
    });
  const orNothing = (answer: Promise<string>) => answer.catch(() => '');
  const [index, diff, others, head, branch] = await Promise.all([
    git('ls-files', '--stage', '-z'),
    git('diff', '--binary', '--no-ext-diff', '--no-textconv'),
    git('ls-files', '--others', '--exclude-standard', '-z'),
    orNothing(git('rev-parse', '--verify', '--quiet', 'HEAD')),
    orNothing(git('symbolic-ref', '--quiet', '--short', 'HEAD')),
  ]);
  const snapshot = createHash('sha256');
  for (const part of [head, branch, index, diff]) snapshot.update(`${part.length}\0`).update(part);
  for (const path of splitList(others).sort()) {
    const status = await lstat(join(root, path));
    if (status.isDirectory()) {
      throw new Error(
        `Automatic commit drafting cannot include embedded repository "${path}". Add it as a submodule or exclude it from this checkout, then retry.`,
      );
    }
    const digest = await digestOf(join(root, path), status.isSymbolicLink());
    snapshot.update(JSON.stringify([path, status.mode, digest]));
  }
  return snapshot.digest('hex');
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
