import type { GitRunner } from './legacy-hooks';

const USUAL_LIMIT = 18_000;
const ROOM_FOR_NOTE = 96;
const LEAST_EXCERPT = 512;
const OMISSION_NOTE = '\n[Remaining file diff omitted]\n';

/** Shortens the diff of one file. Leaves out a long header, so that the first change is included. */
function shortenSection(section: string, allowance: number): string {
  if (section.length <= allowance) return section;
  const firstHunk = section.indexOf('\n@@');
  const isFar = firstHunk > allowance / 2;
  const text = isFar ? section.slice(0, section.indexOf('\n')) + section.slice(firstHunk) : section;
  return text.slice(0, Math.max(0, allowance - OMISSION_NOTE.length)) + OMISSION_NOTE;
}

/** Shortens a long diff to excerpts from files that are spread evenly over it. */
export function shortenPublicationDiff(diff: string, limit = USUAL_LIMIT): string {
  if (diff.length <= limit) return diff;
  if (limit <= ROOM_FOR_NOTE) return diff.slice(0, limit);
  const sections = diff.split(/^(?=diff --git )/m);
  const count = sections.length;
  const most = Math.max(1, Math.floor((limit - ROOM_FOR_NOTE) / LEAST_EXCERPT));
  const kept = Math.min(count, most);
  const note =
    kept < count
      ? `\n[Representative excerpts: ${kept} of ${count} files; ${count - kept} file diffs omitted]\n`
      : '';
  const allowance = Math.floor((limit - note.length) / kept);
  const excerpts = Array.from({ length: kept }, (_, index) => {
    const chosen = kept === 1 ? 0 : Math.floor((index * (count - 1)) / (kept - 1));
    return shortenSection(sections[chosen] ?? '', allowance);
  });
  return excerpts.join('') + note;
}

/** The changes of a branch, from which a text about it is drafted. */
export interface PublicationBranchChanges {
  /** The subjects of the commits, newest first. */
  commits: string[];
  changed_files: string[];
  diffstat: string;
  branch_diff_summary: string;
}

const MOST_COMMITS = 100;
const MOST_FILES = 500;
const LONGEST_DIFFSTAT = 2000;

/**
 * Commits of the branch whose changes are already in the base under other IDs. A description of the branch leaves them
 * out.
 */
export interface AlreadyMergedWork {
  /** The last of these commits. */
  last: string;
  /**
   * The revisions to compare for the remaining changes. By default, the point where the branch left its base is
   * compared with the branch.
   */
  range?: readonly string[];
}

export async function readPublicationBranchChanges(
  git: GitRunner,
  baseRef: string,
  known?: AlreadyMergedWork | null,
): Promise<PublicationBranchChanges> {
  const range = known?.range ?? [`${baseRef}...HEAD`];
  const newer = known ? ['--no-merges', '--ignore-missing', `^${known.last}`] : [];
  const [subjects, paths, diffstat, diff] = await Promise.all([
    git(['log', '--format=%s', `${baseRef}..HEAD`, ...newer]),
    git(['diff', '--name-only', ...range]),
    git(['diff', '--no-color', '--stat', ...range]),
    // If the diff is too long to be read, the texts are written from its statistics.
    git(['diff', '--no-color', '--no-ext-diff', '--no-textconv', ...range]).catch(() => ''),
  ]);
  const linesOf = (text: string, most: number) => text.split('\n').filter(Boolean).slice(0, most);
  return {
    commits: linesOf(subjects, MOST_COMMITS),
    changed_files: linesOf(paths, MOST_FILES),
    diffstat: diffstat.slice(0, LONGEST_DIFFSTAT),
    branch_diff_summary: shortenPublicationDiff(diff || diffstat),
  };
}

/** Drafts a commit message from a shortened diff. `preface` contains additional information for the model. */
export async function draftPublicationCommit<Request extends { diff: string }>(
  request: Request,
  generate: (request: Request) => Promise<{ message: string }>,
  preface = '',
): Promise<string> {
  const diff = preface + shortenPublicationDiff(request.diff, USUAL_LIMIT - preface.length);
  const { message } = await generate({ ...request, diff });
  const text = message.trim();
  if (text) return text;
  throw new Error('Could not draft a commit message. Try again or enter one manually.');
}
