import { mkdir, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { createIgnoreRule, splitAtNul } from '../../../../../base/node/git';
import { throwHandoffError } from '../source/handoff-error';
import { type HandoffWorkspace, readCommonGitFolder } from '../source/workspace';
import { readOwnedFile } from './owned-file';
import { safePath, validateProjectSecretPaths } from './safe-path';

const EXCLUSIONS = 'info/exclude';

/**
 * Adds rules for the paths to the file `info/exclude` in the git folder. Throws if the file changes in the meantime.
 */
async function addRules(folder: string, paths: readonly string[]): Promise<void> {
  const file = await safePath(folder, EXCLUSIONS);
  const currentFile = await readOwnedFile(file);
  const text = currentFile?.bytes.toString() ?? '';
  const present = new Set(text.split('\n'));
  const rules = [...new Set(paths.map(createIgnoreRule))].filter((rule) => !present.has(rule));
  if (rules.length === 0) return;
  const existingLines = text === '' || text.endsWith('\n') ? text : `${text}\n`;
  const mayReplace = async () => {
    await safePath(folder, EXCLUSIONS);
    if ((await readOwnedFile(file))?.version === currentFile?.version) return;
    throwHandoffError(
      'Git private-file exclusions changed during the move. Retry after Git editing finishes.',
    );
  };
  await writeFileAtomically(file, `${existingLines}${rules.join('\n')}\n`, 0o600, { mayReplace });
}

/** Returns the first of the paths that git doesn't ignore, or undefined. */
export async function findFirstUnignoredPath(
  { git }: HandoffWorkspace,
  paths: readonly string[],
): Promise<string | undefined> {
  const input = paths.map((path) => `${path}\0`).join('');
  // Ignores an error, because `git check-ignore` also fails if none of the paths is ignored.
  const answer = await git(['check-ignore', '--no-index', '-z', '--stdin'], { input }).catch(
    () => '',
  );
  const ignored = new Set(splitAtNul(answer));
  return paths.find((path) => !ignored.has(path));
}

/** Makes git ignore files, but only on this computer. Throws if the project's own rules prevent that. */
export async function preservePrivatePaths(
  workspace: HandoffWorkspace,
  paths: readonly string[],
): Promise<void> {
  if (paths.length === 0) return;
  for (const path of paths) validateProjectSecretPaths([path]);
  const folder = await readCommonGitFolder(workspace);
  const file = await safePath(folder, EXCLUSIONS);
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  // Locks the file in the same way as git locks its own files.
  const lockPath = `${file}.lock`;
  const lock = await open(lockPath, 'wx', 0o600).catch((error) =>
    throwHandoffError(
      'Git private-file exclusions are busy. Retry the move after other Git operations finish.',
      error,
    ),
  );
  try {
    await addRules(folder, paths);
  } finally {
    await lock.close();
    await rm(lockPath, { force: true });
  }
  const path = await findFirstUnignoredPath(workspace, paths);
  if (path !== undefined) {
    throwHandoffError(
      `Repository ignore rules explicitly include private file ${path}. Reconcile those rules before moving; the private file was not installed.`,
    );
  }
}
