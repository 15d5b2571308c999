import type { GitPublishState } from '../../contract/publish-state';
import type { GitCommitResult } from './commit';

interface KeptMessage {
  /** What the commit was to follow. */
  state: string;
  message: string;
}

/** One for each checkout, for as long as the application runs. */
const kept = new Map<string, KeptMessage>();

/**
 * Commits with a drafted message. When the commit is refused, such as by a hook, the message stays for
 * the next try: the changes are the same but for what the refusal was about.
 */
export async function commitWithDraft(
  checkout: string,
  { branch, localHeadSha }: GitPublishState,
  draft: () => Promise<string>,
  commit: (message: string) => Promise<GitCommitResult>,
  kind = 'all',
): Promise<GitCommitResult> {
  const state = [kind, branch, localHeadSha].join('\0');
  const before = kept.get(checkout);
  const message = before?.state === state ? before.message : await draft();
  kept.set(checkout, { state, message });
  const result = await commit(message);
  if (result.success) kept.delete(checkout);
  return result;
}
