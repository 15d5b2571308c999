import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isSensitiveProjectPath } from '../../../../../base/common/sensitive-project-path';
import { readFileStatus } from '../../../../../base/node/file-status';
import {
  findFolderNamedLikeBuildOutput,
  generatedDirectory,
  generatedFile,
} from '../../../../../base/node/project/generated-output';
import { clearIndexVisibilityFlags } from '../source/checkout-checks';
import type { HandoffWorkspace } from '../source/workspace';
import { preservePrivatePaths } from './private-exclusions';
import { excludeSensitivePathsFromGit } from './sensitive-paths';

const INDEX_FLAGS_CLEARED_WARNING =
  'Git index visibility flags were cleared so hidden local edits could be included in the cloud checkpoint.';
const SENSITIVE_FILES_ENCRYPTED_WARNING =
  'Sensitive project files were excluded from the GitHub handoff commit and transferred through the encrypted project channel. Existing Git history was not rewritten.';

/**
 * Returns the folders that look like build output by their names, but contain tracked files. People probably work in
 * these folders.
 */
async function foldersInUse({ list }: HandoffWorkspace): Promise<Set<string>> {
  const tracked = await list('ls-files', '--cached', '-z');
  return new Set(tracked.flatMap((path) => findFolderNamedLikeBuildOutput(path, false) ?? []));
}

/**
 * Keeps build output, caches and secrets out of the commit that is about to include all changes. Returns warnings for
 * the user.
 */
export async function prepareAutomaticProjectFiles(workspace: HandoffWorkspace): Promise<string[]> {
  const { root, list } = workspace;
  const warnings: string[] = [];
  if (await clearIndexVisibilityFlags(workspace)) warnings.push(INDEX_FLAGS_CLEARED_WARNING);
  if (await excludeSensitivePathsFromGit(workspace))
    warnings.push(SENSITIVE_FILES_ENCRYPTED_WARNING);

  const foldersWithTrackedFiles = await foldersInUse(workspace);
  const isKept = (folder: string) => foldersWithTrackedFiles.has(folder);
  const excluded: string[] = [];
  // Folders that probably contain build output, judging by their names. The user is warned that new files in them stay
  // on this computer.
  const probableOutput = new Set<string>();
  async function visit(path: string): Promise<void> {
    const status = await readFileStatus(join(root, path));
    if (!status) return;
    const isFolder = status.isDirectory();
    if (generatedDirectory(path, isFolder, isKept)) {
      excluded.push(path);
      const folder = findFolderNamedLikeBuildOutput(path, isFolder);
      if (folder && !isKept(folder)) probableOutput.add(folder);
    } else if (!isFolder && (generatedFile(path) || isSensitiveProjectPath(path))) {
      excluded.push(path);
    } else if (isFolder) {
      for (const name of await readdir(join(root, path))) await visit(`${path}/${name}`);
    }
  }
  const isNew = ['--others', '--exclude-standard', '--directory', '--no-empty-directory'];
  for (const entry of await list('ls-files', ...isNew, '-z')) await visit(entry.replace(/\/$/, ''));
  await preservePrivatePaths(workspace, excluded.sort());
  if (probableOutput.size > 0) {
    const folders = [...probableOutput].sort().join(', ');
    warnings.push(
      `New files in these folders look like build output. They stay on this computer, and Git ignores them: ${folders}`,
    );
  }
  return warnings;
}
