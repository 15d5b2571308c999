import { copyFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import {
  commonGitFolderOf,
  type GitRunOptions,
  gitFolderOf,
  listWithGit,
  resolvedGitPath,
  splitAtNul,
} from '../../../../../base/node/git';
import { listOpenVersions } from './commit-snapshot';

/**
 * Matches a submodule with new or changed files in the output of `git status --porcelain=v2`. Captures its state in the
 * index and in the folder, whether it is at another commit, and its path.
 */
const CHANGED_SUBMODULE = /^1 (..) S(.)(?:M.|.U) (?:\S+ ){5}(.+)$/s;

const pathOfNote = (submodule: string): string =>
  join(gitFolderOf(submodule) ?? join(submodule, '.git'), 'carried-files');

/**
 * Records the carried changes in a chat's new copy of a submodule. They are the user's unfinished work, not the chat's.
 */
export async function noteCarriedFiles(source: string, copy: string): Promise<void> {
  const gitFolder = gitFolderOf(source) ?? source;
  // The source is another chat's copy. Of its changes, only those that were carried there are the user's.
  if ((await commonGitFolderOf(gitFolder)) !== gitFolder) {
    await copyFile(pathOfNote(source), pathOfNote(copy)).catch(() => {});
    return;
  }
  const versions = await listOpenVersions(copy);
  if (versions.length > 0)
    await writeFileAtomically(pathOfNote(copy), JSON.stringify(versions), 0o600);
}

/** Returns whether all uncommitted changes of a submodule are carried ones, which the chat must not commit. */
async function hasOnlyCarried(submodule: string, run: GitRunOptions): Promise<boolean> {
  const note = await readFile(pathOfNote(submodule), 'utf8').catch(() => null);
  if (!note) return false;
  const carried = new Map<string, string>(JSON.parse(note));
  const uncommitted = await listOpenVersions(submodule);
  if (uncommitted.some(([name, version]) => carried.get(name) !== version)) return false;
  return (await findOpenSubmodule(submodule, run)) === null;
}

/** Lists the submodules that a git status contains only because of carried changes. */
export async function listCarriedSubmodules(
  root: string,
  status: string,
  run: GitRunOptions,
): Promise<string[]> {
  const found: string[] = [];
  // Most projects have no changed submodules, so this avoids splitting the whole text.
  for (const record of / S.(?:M.|.U) /.test(status) ? splitAtNul(status) : []) {
    const [, codes, commit, name = ''] = CHANGED_SUBMODULE.exec(record) ?? [];
    const isOnlyOpen = codes === '.M' && commit === '.';
    if (isOnlyOpen && (await hasOnlyCarried(join(root, name), run))) found.push(name);
  }
  return found;
}

async function findOpenSubmodule(root: string, run: GitRunOptions): Promise<string | null> {
  const status = ['--no-optional-locks', 'status', '--porcelain=v2', '--no-renames', '-z'];
  for (const record of await listWithGit(status, root, run)) {
    const [, , , name] = CHANGED_SUBMODULE.exec(record) ?? [];
    if (name && !(await hasOnlyCarried(join(root, name), run))) return name;
  }
  return null;
}

/** Fails if the chat has uncommitted changes inside a submodule, which a commit of the project can't include. */
export async function assertNoOpenSubmodule(root: string, gitPath = resolvedGitPath) {
  const submodule = await findOpenSubmodule(root, { gitPath });
  if (!submodule) return;
  throw new Error(
    `Only the submodule ${submodule} can commit its own files. Commit them there first.`,
  );
}
