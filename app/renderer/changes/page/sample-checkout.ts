/*
 * Keeps a map of files with their old and new lines, and answers the platform's git calls from it.
 * Lists and diffs are computed from the map on every call, so there is no second copy to keep in
 * step. Staging, reverting and writing all go through one function, which raises the version and
 * tells the watchers. A panel that watches the project can then read the lists again and see the
 * new state.
 */
import type {
  GitDiffFileEntry,
  GitDiffMode,
} from '../../../features/project-source/contract/diffs';
import { type PlatformService, platformService } from '../../services/platform/platform-service';

/** A simulated checkout for the sample page. Its files exist only in memory. */

interface SampleFile {
  /**
   * Lines without line breaks. An empty array stands for a file that did not exist before.
   */
  before: string[];
  after: string[];
  status: GitDiffFileEntry['status'];
  /**
   * A file has exactly one mode, so it is either staged or unstaged as a whole, never partly both.
   */
  mode: GitDiffMode;
}

const RULES = [
  "import type { Draft } from './draft';",
  '',
  'export class DraftQueue {',
  '  private waiting: Draft[] = [];',
  '',
  '  /* Sends the drafts in the order of their edits. */',
  '  async flush(send: (draft: Draft) => Promise<void>) {',
  '    for (const draft of this.waiting) await send(draft);',
  '  }',
  '}',
];

/**
 * Shares its first line and its last six lines with RULES, so diffOf removes 3 lines and adds 9
 * between them, under the header "@@ -1,10 +1,16 @@".
 */
const changedRules = [
  RULES[0] ?? '',
  "import type { DraftStore } from './draft-store';",
  ...RULES.slice(1, 3),
  '  private readonly waiting: Map<string, Draft>;',
  '',
  '  constructor(private readonly store: DraftStore) {',
  '    // What an earlier run could not send comes first.',
  '    this.waiting = new Map(store.load().map((draft) => [draft.id, draft]));',
  '  }',
  ...RULES.slice(4),
];

/**
 * linesOf(2, 'stored') gives the constants stored0 and stored1, each with its own number as its
 * value.
 */
const linesOf = (count: number, word: string) =>
  Array.from({ length: count }, (_, line) => `export const ${word}${line} = '${line}'; // ${word}`);

const modified = (after: string[], mode: GitDiffMode = 'unstaged'): SampleFile => ({
  before: RULES,
  after,
  mode,
  status: 'modified',
});
const untracked = (after: string[]): SampleFile => ({
  before: [],
  after,
  mode: 'unstaged',
  status: 'untracked',
});

/** Creates a diff with a single hunk. Equal lines at the beginning and end of the file become context. */
function diffOf(path: string, { before, after, status }: SampleFile): string {
  // Finds the shared beginning, then the shared end. Everything between them is removed and added
  // again, even if single lines in the middle are equal.
  let equalAtStart = 0;
  while (equalAtStart < before.length && before[equalAtStart] === after[equalAtStart]) {
    equalAtStart++;
  }
  // Keeps a line from counting both for the beginning and the end. If "a" becomes "a", "a", the
  // beginning takes the only old line and 0 remain for the end, so one added line is left. Without
  // the limit, the addition would vanish from the diff.
  const maxEqualAtEnd = before.length - equalAtStart;
  let equalAtEnd = 0;
  while (equalAtEnd < maxEqualAtEnd && before.at(-1 - equalAtEnd) === after.at(-1 - equalAtEnd)) {
    equalAtEnd++;
  }
  const changedEnd = before.length - equalAtEnd;
  // In git's diffs, the lines of an empty file begin at 0.
  const firstLine = before.length > 0 ? 1 : 0;
  const markLines = (mark: string, lines: string[]) => lines.map((line) => `${mark}${line}`);
  // The empty last item ends the text with a line break, so that getGitDiff can join the diffs of
  // several files directly. An untracked file with 300 lines gets the header "@@ -0,0 +1,300 @@"
  // and only added lines.
  return [
    `diff --git a/${path} b/${path}`,
    ...(status === 'untracked' ? ['new file mode 100644'] : []),
    `@@ -${firstLine},${before.length} +1,${after.length} @@`,
    ...markLines(' ', before.slice(0, equalAtStart)),
    ...markLines('-', before.slice(equalAtStart, changedEnd)),
    ...markLines('+', after.slice(equalAtStart, after.length - equalAtEnd)),
    ...markLines(' ', before.slice(changedEnd)),
    '',
  ].join('\n');
}

/**
 * With "#many", the files get 10 to 49 new lines, depending on their index: file 41 gets 10 + 41 %
 * 40 = 11. The "x" in their names separates the file number from the line number, so part1x10 and
 * part11x0 stay distinct.
 */
function sampleFiles(): [string, SampleFile][] {
  switch (location.hash) {
    case '#long':
      return [['src/long.ts', untracked(linesOf(20_000, 'value'))]];
    case '#many':
      return Array.from({ length: 300 }, (_, index) => [
        `src/part-${String(index).padStart(3, '0')}.ts`,
        modified([...linesOf(10 + (index % 40), `part${index}x`), ...RULES]),
      ]);
    default:
      return [
        ['src/sync/draft-queue.ts', modified(changedRules, 'staged')],
        ['src/sync/draft-queue.test.ts', modified(RULES.slice(2))],
        ['src/sync/index.ts', modified([...RULES, 'export const more = 1;'])],
        ['src/sync/draft-store.ts', untracked(linesOf(300, 'stored'))],
      ];
  }
}

export function createSampleCheckout() {
  const files = new Map(sampleFiles());
  const listeners = new Set<(change: { kind: 'change'; path: string }) => void>();
  // Goes up with every change and is returned with the file list, so a reader can tell a newer
  // list from an older one.
  let version = 0;
  const inMode = (mode: GitDiffMode = 'unstaged') =>
    [...files].filter(([, file]) => file.mode === mode);
  // Stores the new state and raises the version before it calls the listeners, so a listener that
  // reads at once gets the new data. A path that isn't in the map is not added, but the listeners
  // still hear of it.
  const change = (path: string, next: Partial<SampleFile>) => {
    const file = files.get(path);
    if (file) files.set(path, { ...file, ...next });
    version++;
    for (const listener of listeners) listener({ kind: 'change', path });
  };

  // Methods that aren't replaced below remain those of the platformService.
  const platform: PlatformService = {
    ...platformService,
    getGitDiff: async (_root, mode) => ({
      success: true,
      diff: inMode(mode)
        .map(([path, file]) => diffOf(path, file))
        .join(''),
      untrackedPaths: inMode(mode).flatMap(([path, { status }]) =>
        status === 'untracked' ? path : [],
      ),
    }),
    getGitDiffList: async (_root, mode) => ({
      success: true,
      files: inMode(mode).map(([path, { status }]) => ({ path, status })),
      version: String(version),
      commitCount: 0,
    }),
    async getGitDiffFile(_root, path) {
      const file = files.get(path);
      if (!file) return { success: false, error: 'No such file.' };
      return { success: true, diff: diffOf(path, file), untracked: file.status === 'untracked' };
    },
    // Compares with the file's single mode: once a file is staged, a question about its unstaged
    // changes gets false.
    async getGitDiffStatus(_root, path, mode) {
      const file = files.get(path);
      return { success: true, changed: file?.mode === mode, status: file?.status };
    },
    async stageFile(_root, path) {
      change(path, { mode: 'staged' });
      return { success: true, stdout: '' };
    },
    async revertFile(_root, path) {
      // Deletes the file first. The call of change then finds nothing to update, and only raises
      // the version and notifies the listeners. In the opposite order, listeners would still find
      // the file.
      files.delete(path);
      change(path, {});
      return { success: true, stdout: '' };
    },
    async watchProject(_root, listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    async subscribeGitActionView(_request, onChange) {
      const git = {
        mode: 'worktree' as const,
        base_branch: 'main',
        repo_root: '/notes',
        updated_at: '',
        branch: 'keep-unsent-drafts',
        resolved_project_path: '/notes',
        worktree_path: null,
      };
      // Reports the git state once, before the subscription resolves. It never changes afterwards,
      // so there is nothing to unsubscribe.
      onChange({ git, commitDisabled: false, scopeKey: '', conversation: null } as never);
      return () => {};
    },
  };
  return {
    platform,
    /** Inserts lines into a file, by default at its end. */
    write(path: string, lines: readonly string[], place = Number.POSITIVE_INFINITY): void {
      // An infinite place is clamped to the length of the array, which appends the lines, while 0
      // puts them at the top. toSpliced returns a new array, so the earlier one stays unchanged.
      change(path, { after: (files.get(path)?.after ?? []).toSpliced(place, 0, ...lines) });
    },
  };
}
