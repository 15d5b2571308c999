import { listWithGit, withoutSecrets } from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import type { GitCommitOptions, GitCommitResult } from './commit';

interface KeptMessage {
  /** What the commit was to hold, and to follow. */
  about: string;
  message: string;
}

/** One for each checkout, for as long as the application runs. */
const kept = new Map<string, KeptMessage>();

/** The names of all that a commit would hold. */
async function listFiles(checkout: string, stagedOnly: boolean): Promise<string[]> {
  const list = (...args: string[]) => listWithGit([...args, '-z'], checkout);
  if (stagedOnly) return list('diff', '--cached', '--no-renames', '--name-only');
  const status = ['--no-optional-locks', 'status', '--porcelain', '--no-renames'];
  const records = await list(...status, '--untracked-files=all');
  return records.map((record) => record.slice(3));
}

/**
 * Commits with a drafted message. When the commit is refused, such as by a hook, the message stays for
 * the next try with the same files: they are as they were but for what the refusal was about.
 */
export async function commitWithDraft(
  checkout: string,
  { branch, localHeadSha }: GitPublishState,
  draft: () => Promise<string>,
  commit: (message: string) => Promise<GitCommitResult>,
  { stagedOnly = false, guest }: Pick<GitCommitOptions, 'stagedOnly' | 'guest'> = {},
): Promise<GitCommitResult> {
  // Nor does a model read them.
  return withoutSecrets(checkout, async () => {
    const files = await listFiles(checkout, stagedOnly);
    // Others may read less of the changes than the user, and so of what was said of them.
    const about = [stagedOnly, guest !== undefined, branch, localHeadSha, ...files].join('\0');
    const before = kept.get(checkout);
    const message = before?.about === about ? before.message : await draft();
    kept.set(checkout, { about, message });
    const result = await commit(message);
    if (result.success) kept.delete(checkout);
    return result;
  });
}
