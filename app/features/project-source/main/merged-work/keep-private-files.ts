import { lstat, mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isSensitiveProjectPath } from '../../../../../base/common/sensitive-project-path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { isIgnoredByGit, runGitAndSplitOutputAtNul } from '../../../../../base/node/git';

interface PrivateFile {
  name: string;
  mode: number;
  bytes: Buffer;
}

async function readPrivateFile(root: string, name: string): Promise<PrivateFile[]> {
  const path = join(root, name);
  const status = await lstat(path).catch(() => null);
  if (!status?.isFile()) return [];
  return [{ name, mode: status.mode & 0o777, bytes: await readFile(path) }];
}

async function restoreIfIgnored(root: string, { name, mode, bytes }: PrivateFile): Promise<void> {
  const isIgnored = await isIgnoredByGit(root, name);
  if (!isIgnored) return;
  // Throws if a parent folder is a symbolic link, because the private file could end up in a folder that others can
  // read.
  for (let folder = dirname(name); folder !== '.'; folder = dirname(folder)) {
    const status = await lstat(join(root, folder)).catch(() => null);
    if (status?.isSymbolicLink()) throw new Error(`"${folder}" is a symbolic link now.`);
  }
  const path = join(root, name);
  await mkdir(dirname(path), { recursive: true });
  await writeFileAtomically(path, bytes, mode, { isNew: true });
}

/**
 * Fast-forwards a checkout. If the new commit removes a file with secrets from git and adds it to `.gitignore`, the
 * file is kept on the disk. Git would delete it, although the project still needs it.
 */
export async function fastForwardKeepingSecretFiles(
  root: string,
  commit: string,
  moveForward: () => Promise<unknown>,
): Promise<void> {
  const range = ['--no-renames', '--diff-filter=D', '-z', 'HEAD', commit, '--'];
  const deleted = await runGitAndSplitOutputAtNul(['diff', '--name-only', ...range], root);
  const names = deleted.filter(isSensitiveProjectPath);
  const files = (await Promise.all(names.map((name) => readPrivateFile(root, name)))).flat();
  await moveForward();
  for (const file of files) {
    await restoreIfIgnored(root, file).catch((error) => {
      console.warn(
        `[git] ${file.name} was deleted by a merge and could not be restored. It is still in the git history:`,
        error,
      );
    });
  }
}
