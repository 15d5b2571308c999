import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { couldCommittedFileContainSecrets } from '../../../../../base/common/sensitive-project-path';
import { assertSupportedAttributes } from './checkout-checks';
import { throwHandoffError } from './handoff-error';
import type { HandoffWorkspace } from './workspace';

const isUnsafe = (part: string) =>
  !part || part === '.' || part === '..' || part.toLowerCase() === '.git' || /[\\:]/.test(part);

/** Throws if a file with this path could end up outside the checkout. */
export async function assertPathStaysInsideRoot(root: string, path: string): Promise<void> {
  const parts = path.split('/');
  if (parts.some(isUnsafe)) throwHandoffError('Unsupported managed source path.');
  let currentPath = root;
  for (const part of parts) {
    currentPath = join(currentPath, part);
    const status = await lstat(currentPath).catch(() => null);
    if (!status) return;
    if (status.isSymbolicLink())
      throwHandoffError('Managed handoff cannot overwrite symbolic links.');
  }
}

/** Returns the paths of a commit. Throws if it contains anything but ordinary files. */
export async function validateTree(
  workspace: HandoffWorkspace,
  commit: string,
): Promise<Set<string>> {
  const entries = await workspace.list('ls-tree', '-r', '-z', commit);
  if (entries.some((entry) => !/^100(?:644|755) /.test(entry))) {
    throwHandoffError('The managed checkpoint contains an unsupported file.');
  }
  const paths = entries.map((entry) => entry.slice(entry.indexOf('\t') + 1));
  for (const path of paths) await assertPathStaysInsideRoot(workspace.root, path);
  const keys = new Set(paths.map((path) => path.normalize('NFC').toLowerCase()));
  if (keys.size < paths.length) {
    throwHandoffError('Case or Unicode path aliases are not supported by managed handoff.');
  }
  await assertSupportedAttributes(workspace, paths, commit);
  return new Set(paths);
}

/**
 * Returns the paths of a commit from another computer. Throws if it contains secrets or anything but ordinary files.
 */
export async function validateReceivedCommitAndListPaths(
  workspace: HandoffWorkspace,
  commit: string,
): Promise<Set<string>> {
  const paths = await validateTree(workspace, commit);
  if ([...paths].some(couldCommittedFileContainSecrets)) {
    throwHandoffError(
      'The chat’s files were not copied to this computer, because they include secrets.',
    );
  }
  return paths;
}
