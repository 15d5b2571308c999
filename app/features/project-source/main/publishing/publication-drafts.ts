import type { GitRunner } from './legacy-hooks';

const DEFAULT_MAX_LENGTH = 18_000;
const ROOM_FOR_NOTE = 96;
const MIN_EXCERPT_LENGTH = 512;
const OMISSION_NOTE = '\n[Remaining file diff omitted]\n';

/** Shortens the diff of one file. Leaves out a long header, so that the first change is included. */
function shortenFileDiff(fileDiff: string, maxLength: number): string {
  if (fileDiff.length <= maxLength) return fileDiff;
  let text = fileDiff;
  const firstHunk = fileDiff.indexOf('\n@@');
  if (firstHunk > maxLength / 2) {
    const firstLine = fileDiff.slice(0, fileDiff.indexOf('\n'));
    text = firstLine + fileDiff.slice(firstHunk);
  }
  return text.slice(0, Math.max(0, maxLength - OMISSION_NOTE.length)) + OMISSION_NOTE;
}

/** Shortens a long diff to excerpts from files that are spread evenly over it. */
export function shortenDiffToExcerpts(diff: string, maxLength = DEFAULT_MAX_LENGTH): string {
  if (diff.length <= maxLength) return diff;
  if (maxLength <= ROOM_FOR_NOTE) return diff.slice(0, maxLength);
  const fileDiffs = diff.split(/^(?=diff --git )/m);
  const fileCount = fileDiffs.length;
  const maxExcerpts = Math.max(1, Math.floor((maxLength - ROOM_FOR_NOTE) / MIN_EXCERPT_LENGTH));
  const excerptCount = Math.min(fileCount, maxExcerpts);
  const omittedCount = fileCount - excerptCount;
  const note =
    omittedCount > 0
      ? `\n[Representative excerpts: ${excerptCount} of ${fileCount} files; ${omittedCount} file diffs omitted]\n`
      : '';

  const excerptLength = Math.floor((maxLength - note.length) / excerptCount);
  const lastExcerpt = Math.max(1, excerptCount - 1);
  const excerpts = Array.from({ length: excerptCount }, (_, index) => {
    const fileIndex = Math.floor((index * (fileCount - 1)) / lastExcerpt);
    return shortenFileDiff(fileDiffs[fileIndex] ?? '', excerptLength);
  });
  return excerpts.join('') + note;
}

/** The changes of a branch. A model uses them to draft the title and description of a pull request. */
export interface PublicationBranchChanges {
  /** The subjects of the commits, newest first. */
  commits: string[];
  changed_files: string[];
  diffstat: string;
  branch_diff_summary: string;
}

const MAX_COMMITS = 100;
const MAX_FILES = 500;
const MAX_DIFFSTAT_LENGTH = 2000;

/**
 * Commits on a branch that the base branch already contains under other IDs, for example after a squash merge. They are
 * left out of descriptions of the branch.
 */
export interface AlreadyMergedCommits {
  last: string;
  /** The revisions to diff to find unmerged changes. Defaults to the merge base and the branch. */
  range?: readonly string[];
}

/**
 * Reads the changes between the base and the checked-out branch, without those that are already in the base under other
 * commit IDs.
 */
export async function readPublicationBranchChanges(
  git: GitRunner,
  baseRef: string,
  merged?: AlreadyMergedCommits | null,
): Promise<PublicationBranchChanges> {
  const range = merged?.range ?? [`${baseRef}...HEAD`];
  // Leaves out the last merged commit and its ancestors. Git ignores this commit if the repository doesn't have it.
  const skipMerged = merged ? ['--no-merges', '--ignore-missing', `^${merged.last}`] : [];
  const [subjects, paths, diffstat, diff] = await Promise.all([
    git(['log', '--format=%s', `${baseRef}..HEAD`, ...skipMerged]),
    git(['diff', '--name-only', ...range]),
    git(['diff', '--no-color', '--stat', ...range]),
    // Ignores the error for a diff that is too long, because the diffstat is used instead.
    git(['diff', '--no-color', '--no-ext-diff', '--no-textconv', ...range]).catch(() => ''),
  ]);
  const splitLines = (text: string) => text.split('\n').filter(Boolean);
  return {
    commits: splitLines(subjects).slice(0, MAX_COMMITS),
    changed_files: splitLines(paths).slice(0, MAX_FILES),
    diffstat: diffstat.slice(0, MAX_DIFFSTAT_LENGTH),
    branch_diff_summary: shortenDiffToExcerpts(diff || diffstat),
  };
}

/** Drafts a commit message from a shortened diff. `preface` contains additional information for the model. */
export async function draftPublicationCommit<Request extends { diff: string }>(
  request: Request,
  generate: (request: Request) => Promise<{ message: string }>,
  preface = '',
): Promise<string> {
  const diff = preface + shortenDiffToExcerpts(request.diff, DEFAULT_MAX_LENGTH - preface.length);
  const { message } = await generate({ ...request, diff });
  const text = message.trim();
  if (text) return text;
  throw new Error('Could not draft a commit message. Try again or enter one manually.');
}
