import { isMadeForConversation, splitList } from '../../../../../../base/node/git';
import { readCarriedChanges } from './carried-changes';
import { findCheckout } from './checkout';
import {
  type FileVersions,
  gitIn,
  listAsFound,
  parseRawList,
  RAW_LIST,
  readOpenVersions,
  storeOpenVersions,
} from './file-versions';
import { keepInStash } from './keep-in-stash';

const KEPT = 'Your files that were left out of a chat’s work';

const NOTHING: FileVersions = new Map();
const isGone = (version = '') => /^0+ /.test(version);

/**
 * The user's own files in a worktree: they came along from the project's folder, lie open, and nobody has
 * changed them here.
 */
export async function listOwnFiles(worktree: string): Promise<FileVersions> {
  if (!isMadeForConversation(worktree)) return NOTHING;
  const carried = await readCarriedChanges(worktree);
  if (carried.size === 0) return NOTHING;
  const names = [...carried.keys()];
  const git = gitIn(worktree);
  const [open, staged, ignored] = await Promise.all([
    readOpenVersions(worktree, names),
    git(['diff-index', '--cached', ...RAW_LIST, 'HEAD', '--']).then(parseRawList),
    // Git fails where it finds none.
    git(['check-ignore', '-z', '--stdin'], names).then(splitList, () => []),
  ]);
  const isOwn = ([name, version]: [string, string]) =>
    version === carried.get(name) && (staged.get(name) ?? version) === version;
  const hidden = new Set(ignored);
  return new Map([...open].filter((file) => isOwn(file) && !hidden.has(file[0])));
}

/** Those of which the project's folder no longer has the same. */
async function listLost(worktree: string, head: string, own: FileVersions): Promise<string[]> {
  const names = [...own.keys()];
  const originals = await findCheckout(worktree, worktree)
    .then(({ repoRoot }) => readOpenVersions(repoRoot, names, { commit: head }))
    .catch(() => NOTHING);
  return names.filter((name) => !isGone(own.get(name)) && originals.get(name) !== own.get(name));
}

/**
 * Takes the user's own files out of a worktree, as `listOwnFiles` has found them, so that nothing stays
 * open of them there. What has no original any more goes into git's stash; answers the names of that.
 */
export async function removeOwnFiles(worktree: string, own: FileVersions): Promise<string[]> {
  const names = [...own.keys()];
  const git = gitIn(worktree);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const staged = await git(['write-tree']);
  const { versions, tree: files } = await storeOpenVersions(worktree, names);
  if (names.some((name) => versions.get(name) !== own.get(name))) {
    throw new Error('The chat’s files have changed meanwhile. Try again.');
  }
  const lost = await listLost(worktree, head, own);
  let takeBack = async () => {};
  if (lost.length > 0) {
    const { tree } = await storeOpenVersions(worktree, lost);
    takeBack = await keepInStash(git, { head, files: tree, staged: `${head}^{tree}` }, KEPT);
  }
  try {
    await listAsFound(git, worktree, names);
    // Git itself refuses to touch a file that somebody changes just now.
    await git(['read-tree', '-m', '-u', files, head]);
  } catch (error) {
    await git(['read-tree', '--reset', staged]).catch(() => {});
    await takeBack().catch(() => {});
    throw error;
  }
  return lost;
}
