import { basename, dirname, join, relative } from 'node:path';
import { parseDotenv } from '../../../../../../base/common/dotenv';
import {
  belongsToCheckout,
  readCheckoutFolders,
  runGitCommand,
} from '../../../../../../base/node/git';
import { readEnvFileSnapshotSecure, resolveSecureEnvPath } from './env-file';

/** A file that may hold environment values, and the folder that it must not leave. */
export interface EnvFile {
  root: string;
  path: string;
}

/**
 * The same file in the project's own folder, when this one lies in a worktree of a chat. Worktrees begin
 * without what git ignores: each chat would ask for the same values. Null where there is none.
 */
export async function projectEnvFileOf(
  path: string,
  isMadeForConversation: (folder: string) => boolean,
): Promise<EnvFile | null> {
  try {
    const folders = await readCheckoutFolders(async (args) => {
      const { code, stdout, stderr } = await runGitCommand(args, dirname(path));
      if (code !== 0) throw new Error(stderr);
      return stdout;
    });
    const { topLevel, own, common } = folders;
    const isOfChat = own !== common && basename(common) === '.git';
    if (!isOfChat || !isMadeForConversation(topLevel)) return null;
    if (!(await belongsToCheckout(folders, []))) return null;
    const root = dirname(common);
    return { root, path: await resolveSecureEnvPath(root, join(root, relative(topLevel, path))) };
  } catch {
    return null;
  }
}

/** What stands in the files, the first one's word before the others'. */
export async function readKnownValues(
  files: readonly (EnvFile | null)[],
): Promise<Map<string, string>> {
  const known = new Map<string, string>();
  for (const file of files) {
    const text = file && (await readEnvFileSnapshotSecure(file.root, file.path).catch(() => null));
    for (const [name, value] of parseDotenv(text?.content ?? '')) {
      if (value && !known.has(name)) known.set(name, value);
    }
  }
  return known;
}
