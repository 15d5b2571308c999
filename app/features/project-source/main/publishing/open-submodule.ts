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
 * A submodule with files that are new or changed, in the long form of git's status: what has become of it in
 * the index and in the folder, whether it is at another commit, and its name.
 */
const OPEN_SUBMODULE = /^1 (..) S(.)(?:M.|.U) (?:\S+ ){5}(.+)$/s;

const noteIn = (submodule: string): string =>
  join(gitFolderOf(submodule) ?? join(submodule, '.git'), 'carried-files');

/** Notes what lies open in a chat's fresh copy of a submodule: it is its user's, and half done. */
export async function noteCarriedFiles(source: string, copy: string): Promise<void> {
  const gitFolder = gitFolderOf(source) ?? source;
  // What lies open in another chat's copy is that chat's, but for what came along there.
  if ((await commonGitFolderOf(gitFolder)) !== gitFolder) {
    await copyFile(noteIn(source), noteIn(copy)).catch(() => {});
    return;
  }
  const versions = await listOpenVersions(copy);
  if (versions.length > 0) await writeFileAtomically(noteIn(copy), JSON.stringify(versions), 0o600);
}

/** Whether nothing lies open in a submodule but what came along: no commit of the chat could take that. */
async function hasOnlyCarried(submodule: string, run: GitRunOptions): Promise<boolean> {
  const note = await readFile(noteIn(submodule), 'utf8').catch(() => null);
  if (!note) return false;
  const carried = new Map<string, string>(JSON.parse(note));
  const open = await listOpenVersions(submodule);
  if (open.some(([name, version]) => carried.get(name) !== version)) return false;
  return (await findOpenSubmodule(submodule, run)) === null;
}

/** The submodules of which a status tells only since files came along there. */
export async function listCarriedSubmodules(
  root: string,
  status: string,
  run: GitRunOptions,
): Promise<string[]> {
  const found: string[] = [];
  // Most projects have none.
  for (const record of / S.(?:M.|.U) /.test(status) ? splitAtNul(status) : []) {
    const [, codes, commit, name = ''] = OPEN_SUBMODULE.exec(record) ?? [];
    const isOnlyOpen = codes === '.M' && commit === '.';
    if (isOnlyOpen && (await hasOnlyCarried(join(root, name), run))) found.push(name);
  }
  return found;
}

async function findOpenSubmodule(root: string, run: GitRunOptions): Promise<string | null> {
  const status = ['--no-optional-locks', 'status', '--porcelain=v2', '--no-renames', '-z'];
  for (const record of await listWithGit(status, root, run)) {
    const [, , , name] = OPEN_SUBMODULE.exec(record) ?? [];
    if (name && !(await hasOnlyCarried(join(root, name), run))) return name;
  }
  return null;
}

/** Fails where a submodule has changes of its own, which no commit around it can take. */
export async function assertNoOpenSubmodule(root: string, gitPath = resolvedGitPath) {
  const submodule = await findOpenSubmodule(root, { gitPath });
  if (!submodule) return;
  throw new Error(
    `Only the submodule ${submodule} can commit its own files. Commit them there first.`,
  );
}
