import { copyFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import {
  findGitFolder,
  type GitRunOptions,
  resolveCommonGitFolder,
  resolvedGitPath,
  runGitListCommand,
  splitAtNul,
} from '../../../../../base/node/git';
import { listOpenVersions } from './commit-snapshot';

/**
 * Matches a submodule with new or changed files in the output of `git status --porcelain=v2`. Captures the status
 * codes, whether another commit is checked out, and the path.
 */
const CHANGED_SUBMODULE = /^1 (..) S(.)(?:M.|.U) (?:\S+ ){5}(.+)$/s;

const pathOfNote = (submodule: string): string =>
  join(findGitFolder(submodule) ?? join(submodule, '.git'), 'carried-files');

/**
 * Records which uncommitted changes were copied into a chat's submodule. They belong to the user, and the chat must not
 * commit them.
 */
export async function noteCarriedFiles(
  sourceSubmodule: string,
  copiedSubmodule: string,
): Promise<void> {
  const gitFolder = findGitFolder(sourceSubmodule) ?? sourceSubmodule;
  // If the source is another chat's submodule, only the changes that are recorded there belong to the user.
  if ((await resolveCommonGitFolder(gitFolder)) !== gitFolder) {
    await copyFile(pathOfNote(sourceSubmodule), pathOfNote(copiedSubmodule)).catch(() => {});
    return;
  }
  const versions = await listOpenVersions(copiedSubmodule);
  if (versions.length > 0)
    await writeFileAtomically(pathOfNote(copiedSubmodule), JSON.stringify(versions), 0o600);
}

/** Returns whether a submodule has no uncommitted changes except the user's, which were copied into it. */
async function hasOnlyCarried(submodule: string, run: GitRunOptions): Promise<boolean> {
  const note = await readFile(pathOfNote(submodule), 'utf8').catch(() => null);
  if (!note) return false;
  const carried = new Map<string, string>(JSON.parse(note));
  const uncommitted = await listOpenVersions(submodule);
  if (uncommitted.some(([name, version]) => carried.get(name) !== version)) return false;
  return (await findOpenSubmodule(submodule, run)) === null;
}

/** Lists the submodules that appear in a git status only because the user's changes were copied into them. */
export async function listCarriedSubmodules(
  root: string,
  gitStatus: string,
  run: GitRunOptions,
): Promise<string[]> {
  const found: string[] = [];
  // Avoids splitting the whole text, because most projects have no changed submodules.
  for (const record of / S.(?:M.|.U) /.test(gitStatus) ? splitAtNul(gitStatus) : []) {
    const [, codes, commit, name = ''] = CHANGED_SUBMODULE.exec(record) ?? [];
    const isOnlyOpen = codes === '.M' && commit === '.';
    if (isOnlyOpen && (await hasOnlyCarried(join(root, name), run))) found.push(name);
  }
  return found;
}

async function findOpenSubmodule(root: string, run: GitRunOptions): Promise<string | null> {
  const status = ['--no-optional-locks', 'status', '--porcelain=v2', '--no-renames', '-z'];
  for (const record of await runGitListCommand(status, root, run)) {
    const [, , , name] = CHANGED_SUBMODULE.exec(record) ?? [];
    if (name && !(await hasOnlyCarried(join(root, name), run))) return name;
  }
  return null;
}

/** Fails if the chat has uncommitted changes in a submodule. A commit of the project can't include them. */
export async function assertNoOpenSubmodule(root: string, gitPath = resolvedGitPath) {
  const submodule = await findOpenSubmodule(root, { gitPath });
  if (!submodule) return;
  throw new Error(
    `Only the submodule ${submodule} can commit its own files. Commit them there first.`,
  );
}
