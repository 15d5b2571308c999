import type { ProviderRecord } from 'vostrel-sidecar-runtime/repository/response-validation';
import { isCommitId } from '../../../../../base/common/commit-id';
import { isRecord } from '../../../../../base/common/is-record';
import { getTextOrNull } from '../../../../../base/common/non-empty-text';
import type { PullRequestInfo } from '../../contract/pull-requests';

/** The repository and the branches that a pull request is expected to have. */
export interface PullRequestTarget {
  repository: string;
  branch: string;
  base: string;
}

const sideOf = (pr: ProviderRecord, name: 'head' | 'base') => {
  const side = isRecord(pr[name]) ? pr[name] : {};
  const repository = isRecord(side.repo) ? side.repo.full_name : undefined;
  return { ref: getTextOrNull(side.ref) ?? '', sha: getTextOrNull(side.sha) ?? '', repository };
};

const stateOf = ({ merged, merged_at, state }: ProviderRecord) =>
  merged === true || merged_at ? 'MERGED' : String(state).toUpperCase();

/** Returns whether the pull request belongs to the expected repository and branches. */
export function matchesPr(
  pr: unknown,
  { repository, branch, base }: PullRequestTarget,
): pr is ProviderRecord {
  if (!isRecord(pr)) return false;
  const prHead = sideOf(pr, 'head');
  const prBase = sideOf(pr, 'base');
  const hasSameRepository = prHead.repository === repository && prBase.repository === repository;
  return hasSameRepository && prHead.ref === branch && prBase.ref === base;
}

/** Returns whether this is the expected pull request, and whether it is open, not a draft, and at the given commit. */
export const isOpenPullRequestWithHead = (
  pr: unknown,
  target: PullRequestTarget,
  headCommit: string,
): pr is ProviderRecord =>
  matchesPr(pr, target) &&
  stateOf(pr) === 'OPEN' &&
  pr.draft !== true &&
  sideOf(pr, 'head').sha === headCommit;

/** Converts a pull request from Vostrel Git to the format that is used for all hosts. */
export function convertVostrelGitPr(pr: ProviderRecord, repository: string): PullRequestInfo {
  const head = sideOf(pr, 'head');
  return {
    number: Number(pr.number),
    url: getTextOrNull(pr.html_url) ?? getTextOrNull(pr.url) ?? '',
    urlAliases: Array.isArray(pr.url_aliases) ? pr.url_aliases : [],
    title: getTextOrNull(pr.title) ?? '',
    state: stateOf(pr),
    draft: pr.draft === true,
    baseBranch: sideOf(pr, 'base').ref,
    headBranch: head.ref,
    headSha: head.sha,
    repository,
    headOwner: repository.split('/')[0],
    headSync: 'confirmed',
  };
}

/** Returns why the pull request can't be merged. Returns null if it can be merged, or was already merged. */
export function findVostrelGitMergeObstacle(pr: ProviderRecord, repository: string): string | null {
  const { baseBranch = '', headBranch = '', headSha, state } = convertVostrelGitPr(pr, repository);
  if (!matchesPr(pr, { repository, branch: headBranch, base: baseBranch })) {
    return 'The PR does not belong to this repository.';
  }
  if (!isCommitId(headSha)) return 'The PR head could not be verified.';
  if (state === 'MERGED') return null;
  if (state !== 'OPEN') return 'This PR was closed without being merged.';
  if (pr.mergeable === false) {
    return `This PR conflicts with ${baseBranch}. Merge ${baseBranch} into ${headBranch} first.`;
  }
  return null;
}
