import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { runGit } from '../../../../../../base/node/git';
import { readCarriedChanges } from './carried-changes';
import {
  type CommittedFile,
  type CommittedFiles,
  findCarried,
  note,
  readTexts,
} from './carried-in-commits';
import { type Change, listChanges } from './commit-changes';
import { findTakenOver } from './taken-over-files';

export type { CommittedFile };

/** The commits on which others were made. */
async function listBases(worktree: string, commits: readonly string[]): Promise<string[]> {
  const list = ['rev-list', '--no-walk', '--parents', '--stdin'];
  const lines = await runGit(list, worktree, { input: `${commits.join('\n')}\n` });
  const isMade = new Set(commits);
  return [...new Set(lines.split(/\s/))].filter((id) => id && !isMade.has(id));
}

/**
 * What came along open from the project's folder and is in commits of a chat, whose agent may have committed
 * all that lay there: files that the user has never committed, also where the agent has changed or moved them,
 * and what he has only begun in others. So it is where it has taken them over from another chat, by whatever road.
 */
export async function findCommittedOwnFiles(
  worktree: string,
  commits: readonly string[],
): Promise<CommittedFiles> {
  if (commits.length === 0) return new Map();
  const changes = await listChanges(worktree, commits);
  const carried = await readCarriedChanges(worktree);
  const own = await findCarried(worktree, changes, { path: worktree, carried });
  const known = [...own].flatMap(([commit, files]) =>
    files.map(({ name }) => `${commit}\n${name}`),
  );
  const isKnown = new Set(known);
  const others = changes.filter(({ commit, name }) => !isKnown.has(`${commit}\n${name}`));
  const taken = await findTakenOver({
    worktree,
    readFiles: async () => others,
    readTexts: (files) => readTexts(worktree, files),
    readBases: () => listBases(worktree, commits),
  });
  for (const change of taken.size > 0 ? others : []) {
    const origin = taken.get(change.content);
    if (origin) note(own, change, origin);
  }
  return own;
}

const keyOf = ({ name, content }: Pick<CommittedFile, 'name' | 'content'>) => `${name}\n${content}`;

function* keysInPieces(changes: readonly Change[]): Pieces<ReadonlySet<string>> {
  const keys = new Set<string>();
  for (const change of changes) {
    yield;
    keys.add(keyOf(change));
  }
  return keys;
}

/** The same of a file as it came along. */
const keyOfOrigin = (origin: string) => origin.replace(/\d+ (?=[0-9a-f]+$)/, '');

/**
 * Tells which files have been in commits of others, also where those have gone on with them since, or the chat has
 * made something else of them.
 */
export async function findFilesIn(
  worktree: string,
  commits: readonly string[],
): Promise<(file: CommittedFile) => boolean> {
  if (commits.length === 0) return () => false;
  const keys = await inPieces(keysInPieces(await listChanges(worktree, commits)));
  return (file) => keys.has(keyOf(file)) || keys.has(keyOfOrigin(file.origin));
}
