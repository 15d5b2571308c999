import { basename, dirname, join, relative } from 'node:path';
import { parseDotenv } from '../../../../../../base/common/dotenv';
import {
  belongsToCheckout,
  readCheckoutAndGitFolderPaths,
  runGitCommand,
} from '../../../../../../base/node/git';
import { readEnvFileSnapshotSecure, resolveSecureEnvPath } from './env-file';

/** An environment file, and the folder in which it must be located. */
export interface EnvFile {
  root: string;
  path: string;
}

/**
 * If the path is in a chat's worktree, returns the file with the same relative path in the project folder. Otherwise,
 * returns null. Git usually ignores environment files, so new worktrees don't contain them. Without the file in the
 * project folder, the user would have to enter the same values again in each chat.
 */
export async function findProjectEnvFile(
  path: string,
  isChatWorktree: (folder: string) => boolean,
): Promise<EnvFile | null> {
  try {
    const folders = await readCheckoutAndGitFolderPaths(async (args) => {
      const { code, stdout, stderr } = await runGitCommand(args, dirname(path));
      if (code !== 0) throw new Error(stderr);
      return stdout;
    });
    const { topLevel, own, common } = folders;
    const isOfChat = own !== common && basename(common) === '.git';
    if (!isOfChat || !isChatWorktree(topLevel)) return null;
    // Checks that the worktree really belongs to the project, because anybody can create a `.git` file that refers to
    // it.
    if (!(await belongsToCheckout(folders, []))) return null;
    const root = dirname(common);
    return { root, path: await resolveSecureEnvPath(root, join(root, relative(topLevel, path))) };
  } catch {
    return null;
  }
}

/** Reads the values from the files. If several files contain a variable, the first one wins. */
export async function readEnvFileValues(
  files: readonly (EnvFile | null)[],
): Promise<Map<string, string>> {
  const valuesByName = new Map<string, string>();
  for (const file of files) {
    const snapshot =
      file && (await readEnvFileSnapshotSecure(file.root, file.path).catch(() => null));
    for (const [name, value] of parseDotenv(snapshot?.content ?? '')) {
      if (value && !valuesByName.has(name)) valuesByName.set(name, value);
    }
  }
  return valuesByName;
}
