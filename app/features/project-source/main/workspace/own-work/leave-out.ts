import { findCheckout } from '../worktrees/checkout';
import {
  type FileVersions,
  filterFiles,
  gitIn,
  listAsFound,
  parseRawList,
  RAW_LIST,
  readOpenVersions,
  storeOpenVersions,
} from '../worktrees/file-versions';
import { type PutAside, putAside } from '../worktrees/put-aside';
import { isSubmodule, putSubmoduleBack } from '../worktrees/submodule-at-commit';
import { isGone, type OwnFile } from './own-files';

const KEPT = 'Files that were left out of a chat’s work';

/** Those of which the project's folder no longer has the same. */
async function listLost(worktree: string, head: string, own: FileVersions): Promise<string[]> {
  const names = [...own.keys()];
  const originals = await findCheckout(worktree, worktree)
    .then(({ repoRoot }) => readOpenVersions(repoRoot, names, { commit: head }))
    .catch((): FileVersions => new Map());
  return names.filter((name) => !isGone(own.get(name)) && originals.get(name) !== own.get(name));
}

/** What the project's folder doesn't have, and the commit in which git keeps it. */
interface LeftOut {
  names: string[];
  commit: string;
  /** The commit is in the repository of the submodule with this name. */
  isInSubmodule?: true;
  /** The commit has the staged versions, which were not the same as those in the chat's folder. */
  isStaged?: boolean;
}

/**
 * Removes the user's own files from a worktree, as they were found there, so that nothing of them is uncommitted: one that
 * a commit has gets back its committed text. Returns what was put aside, as nobody else has it.
 */
export async function removeOwnFiles(worktree: string, own: ReadonlyMap<string, OwnFile>) {
  const kept: LeftOut[] = [];
  const files = new Map<string, string>();
  for (const [name, { version }] of own) {
    const work = isSubmodule(version) ? await putSubmoduleBack(worktree, name) : null;
    if (work) kept.push({ names: [name], commit: work.commit, isInSubmodule: true });
    if (!isSubmodule(version)) files.set(name, version);
  }
  return files.size > 0 ? [...(await removeFiles(worktree, files)), ...kept] : kept;
}

async function removeFiles(worktree: string, own: FileVersions): Promise<LeftOut[]> {
  const names = [...own.keys()];
  const git = gitIn(worktree);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const staged = await git(['write-tree']);
  const { versions, tree: files } = await storeOpenVersions(worktree, names);
  if (names.some((name) => versions.get(name) !== own.get(name))) {
    throw new Error('The chat’s files have changed meanwhile. Try again.');
  }
  const kept: (LeftOut & PutAside)[] = [];
  const keepLost = async (some: FileVersions, stagedTree?: string) => {
    const lost = await listLost(worktree, head, some);
    if (lost.length === 0) return;
    const tree = stagedTree ?? (await storeOpenVersions(worktree, lost)).tree;
    const put = await putAside(git, { head, files: tree, staged: `${head}^{tree}` }, KEPT);
    kept.push({ ...put, names: lost, isStaged: stagedTree !== undefined });
  };
  await keepLost(own);
  const changes = await parseRawList(await git(['diff-tree', '-r', ...RAW_LIST, head, staged]));
  const isOther = (name: string, version: string) => own.has(name) && own.get(name) !== version;
  await keepLost(await filterFiles(changes, isOther), staged);
  try {
    await listAsFound(git, worktree, names);
    // Git itself refuses to touch a file that somebody changes just now.
    await git(['read-tree', '-m', '-u', files, head]);
  } catch (error) {
    await git(['read-tree', '--reset', staged]).catch(() => {});
    for (const { takeBack } of kept) await takeBack().catch(() => {});
    throw error;
  }
  return kept;
}
