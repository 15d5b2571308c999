import { hasGitCommandSucceeded } from '../../../../../../base/node/git';
import type { AllowedRoot } from '../../files/allowed-roots';
import {
  type PublicationBranchChanges,
  readPublicationBranchChanges,
} from '../../publishing/publication-drafts';
import { type GitReader, withAllowedProject } from '../diffs/allowed-git';
import { findAlreadyMergedCommitsOfChat } from './merged-chat-start';

/** Returns the ref that represents the base branch: its upstream, a branch of a remote, or the local branch. */
async function resolveComparisonBaseRef(git: GitReader, base: string): Promise<string> {
  const listRefs = async (...args: string[]): Promise<string[]> => {
    const output = await git('for-each-ref', ...args).catch(() => '');
    return output.split('\n').map((line) => line.trim());
  };
  const upstreams = await listRefs('--format=%(upstream:short)', `refs/heads/${base}`);
  const remoteBranches = await listRefs('--format=%(refname:short)', `refs/remotes/*/${base}`);
  const candidates = [
    ...upstreams,
    `origin/${base}`,
    ...remoteBranches,
    `refs/heads/${base}`,
  ].filter(Boolean);
  for (const candidate of new Set(candidates)) {
    const exists = await hasGitCommandSucceeded(git('rev-parse', '--verify', '--quiet', candidate));
    if (exists) return candidate;
  }
  return base;
}

/**
 * Lists the commits that are on the current branch but not on its base branch, and the files that these commits change.
 */
export const readBranchSummary = (
  checkout: string,
  base: string,
  trustedRoots: Iterable<AllowedRoot>,
  merged?: string | null,
): Promise<PublicationBranchChanges & { comparisonBaseRef: string }> =>
  withAllowedProject(checkout, trustedRoots, async ({ git, topLevel }) => {
    const comparisonBaseRef = await resolveComparisonBaseRef(git, base);
    const read = (args: readonly string[]) => git(...args);
    const mergedWork = merged
      ? { last: merged }
      : await findAlreadyMergedCommitsOfChat(topLevel, comparisonBaseRef);
    const changes = await readPublicationBranchChanges(read, comparisonBaseRef, mergedWork);
    return { ...changes, comparisonBaseRef };
  });
