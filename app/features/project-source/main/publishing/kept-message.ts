import { commitWithoutNewEnvFiles, runGitListCommand } from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import type { GitCommitOptions, GitCommitResult } from './commit';

interface KeptMessage {
  /** Identifies the branch, its last commit and the files for which the message was drafted. */
  about: string;
  message: string;
}

/** The last drafted message of each checkout, kept until it is used in a commit. */
const kept = new Map<string, KeptMessage>();

/** Lists the names of all files that a commit would contain. */
async function listFiles(checkout: string, stagedOnly: boolean): Promise<string[]> {
  const list = (...args: string[]) => runGitListCommand([...args, '-z'], checkout);
  if (stagedOnly) return list('diff', '--cached', '--no-renames', '--name-only');
  const status = ['--no-optional-locks', 'status', '--porcelain', '--no-renames'];
  const records = await list(...status, '--untracked-files=all');
  return records.map((record) => record.slice(3));
}

/**
 * Commits with a drafted message. If the commit is refused, for example by a hook, the message is used again for the
 * next attempt with the same files.
 */
export async function commitWithDraft(
  checkout: string,
  { branch, localHeadSha }: GitPublishState,
  draft: () => Promise<string>,
  commit: (message: string) => Promise<GitCommitResult>,
  { stagedOnly = false, guest }: Pick<GitCommitOptions, 'stagedOnly' | 'guest'> = {},
): Promise<GitCommitResult> {
  // Files with secrets are left out before the draft, so that no model reads them.
  return commitWithoutNewEnvFiles(checkout, async () => {
    const files = await listFiles(checkout, stagedOnly);
    // The key includes whether a collaborator commits, because he may not see all changes, nor read a message about
    // them.
    const about = [stagedOnly, guest !== undefined, branch, localHeadSha, ...files].join('\0');
    const before = kept.get(checkout);
    const message = before?.about === about ? before.message : await draft();
    kept.set(checkout, { about, message });
    const result = await commit(message);
    if (result.success) kept.delete(checkout);
    return result;
  });
}
