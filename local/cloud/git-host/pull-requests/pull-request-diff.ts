import { GIT_LIST_MAX_OUTPUT_BYTES } from '../../../../base/node/git';
import type { RepositoryStore } from '../repositories';
import { type ChangedFile, parseChangedFiles } from './changed-files';
import type { ProposedCommits } from './pull-request-refs';
import { CommitCache } from './commit-cache';

/** The tree without files, which every repository knows. */
const NOTHING = '4b825dc642cb6eb9a060e54bf8d69288fbee4904';
const DIFF = ['diff', '--no-color', '--no-ext-diff', '--no-textconv', '--find-renames'];
const COMMITS_SHOWN = 50;
const TOO_LARGE = 'Some changes are too large to be shown line by line.';
const WHOLE = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES, preserveOutput: true };

/** As they are sent: an answer may have 8 MB, with all that stands around them. */
const LARGEST_PATCHES = 6 * 1024 * 1024;
const sizeOf = (patch = '') => Buffer.byteLength(JSON.stringify(patch));

function withoutLargePatches(files: ChangedFile[]): ChangedFile[] {
  let size = 0;
  return files.map((file) => {
    const own = sizeOf(file.patch);
    if (size + own <= LARGEST_PATCHES) {
      size += own;
      return file;
    }
    const { patch: _, ...rest } = file;
    return rest;
  });
}

interface Extent {
  additions: number;
  deletions: number;
  changed_files: number;
}

/** What the commits of a pull request change. */
export function createPullRequestDiffReader({ git, commonCommit }: RepositoryStore) {
  const extents = new CommitCache<Extent>();

  const startOf = async (projectId: string, { base, head }: ProposedCommits) =>
    (await commonCommit(projectId, base, head)) ?? NOTHING;

  const listed = (projectId: string, start: string, head: string) =>
    git(projectId, [...DIFF, '--raw', '--numstat', '-z', start, head], WHOLE);

  return {
    extent: (projectId: string, commits: ProposedCommits): Promise<Extent> =>
      extents.getOrFind(projectId, [commits.base, commits.head], async () => {
        const start = await startOf(projectId, commits);
        const files = parseChangedFiles(await listed(projectId, start, commits.head));
        return {
          additions: files.reduce((sum, file) => sum + file.additions, 0),
          deletions: files.reduce((sum, file) => sum + file.deletions, 0),
          changed_files: files.length,
        };
      }),

    /** The files with their changed lines, unless they are too many to be read at once. */
    async changes(projectId: string, commits: ProposedCommits) {
      const start = await startOf(projectId, commits);
      const list = await listed(projectId, start, commits.head);
      const patch = await git(projectId, [...DIFF, '--patch', start, commits.head], WHOLE).catch(
        () => null,
      );
      const all = parseChangedFiles(list, patch ?? '');
      const files = withoutLargePatches(all);
      const isWhole = patch !== null && files.every((file, place) => file === all[place]);
      return { files, warning: isWhole ? undefined : TOO_LARGE };
    },

    /** The first of them, in the order in which they were made. */
    async commits(projectId: string, { base, head }: ProposedCommits) {
      const list = await git(projectId, ['rev-list', '--reverse', head, `^${base}`], WHOLE);
      const all = list.split('\n').filter(Boolean);
      const shown = all.slice(0, COMMITS_SHOWN);
      const format = ['-z', '--no-walk=unsorted', '--format=%H%n%an%n%ae%n%aI%n%B'];
      const log = shown.length > 0 ? await git(projectId, ['log', ...format, ...shown], WHOLE) : '';
      const commits = log
        .split('\0')
        .filter(Boolean)
        .map((text) => {
          const [sha = '', author = '', authorEmail = '', createdAt = '', ...message] =
            text.split('\n');
          const written = { author, authorEmail, avatarUrl: null, createdAt };
          return { sha, ...written, message: message.join('\n').trim() };
        });
      return { commits, commitsHasMore: all.length > shown.length };
    },
  };
}
