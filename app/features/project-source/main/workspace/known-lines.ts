import { listWithGit, runGit } from '../../../../../base/node/git';

const MOST_COMMITS = 1000;
const MOST_PATHS = 200;

const SHOW = ['diff-tree', '--stdin', '-r', '--root', '--no-renames'];
/** As they are: a program of the user's own could show less. */
const AS_PATCH = ['-p', '-U0', '--full-index', '--no-ext-diff', '--no-textconv'];

/** What each commit changes: the names of files, lines, and a file that is no text as a whole. */
async function readChanges(checkout: string, ids: readonly string[], paths: readonly string[]) {
  const args = ['--literal-pathspecs', ...SHOW, ...AS_PATCH, '--', ...paths];
  const patch = await runGit(args, checkout, { input: `${ids.join('\n')}\n`, encoding: 'latin1' });
  const changes = new Map<string, string[]>();
  let parts: string[] = [];
  const lines = patch.split('\n');
  for (const [place, line] of lines.entries()) {
    if (/^[0-9a-f]{40,}$/.test(line)) {
      parts = [];
      changes.set(line, parts);
    } else if (
      /^(?:diff --git |\+|-(?!-- ))/.test(line) ||
      lines[place + 1]?.startsWith('Binary files ')
    ) {
      parts.push(line);
    }
  }
  return changes;
}

/**
 * Commits that look new to git beside what others have changed, or squashed into one, though another branch
 * has each of their lines. What was taken out on the way, such as a key, is in none of its commits. The newest
 * of the ids come first.
 */
export async function findWithKnownLines(
  checkout: string,
  ids: readonly string[],
  branch: string,
): Promise<ReadonlySet<string>> {
  const range = ['rev-list', '--no-merges', `${ids.at(-1)}..${branch}`];
  if (ids.length === 0 || !(await runGit([...range, '--max-count=1', '--'], checkout)))
    return new Set();
  const list = [...SHOW, '--no-commit-id', '--name-only', '-z'];
  const names = new Set(await listWithGit(list, checkout, { input: `${ids.join('\n')}\n` }));
  const paths = names.size > MOST_PATHS ? [] : [...names];
  const limited = ['--literal-pathspecs', ...range, `--max-count=${MOST_COMMITS}`, '--', ...paths];
  const others = (await runGit(limited, checkout)).split('\n').filter(Boolean);
  if (others.length === 0) return new Set();
  const known = new Set([...(await readChanges(checkout, others, paths)).values()].flat());
  const changes = await readChanges(checkout, ids, []);
  return new Set(ids.filter((id) => changes.get(id)?.every((line) => known.has(line))));
}
