import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { listWithGit } from '../../../../../../base/node/git';
import { readCarriedChanges } from './carried-changes';
import { type FileVersions, RAW_LIST } from './file-versions';
import { EMPTY_FILES, objectsAt } from './reworked-files';

/** A file of the user's own that is in a commit of the chat's. */
export interface CommittedFile {
  name: string;
  content: string;
  /** Its name and version when it came along. */
  origin: string;
}

/** By the ids of the commits. */
type CommittedFiles = ReadonlyMap<string, readonly CommittedFile[]>;

const LIST = ['diff-tree', '--stdin', '-r', '--root', ...RAW_LIST];

function* findInPieces(fields: readonly string[], carried: FileVersions): Pieces<CommittedFiles> {
  const byContent = new Map<string, string>();
  for (const [name, version] of carried) {
    yield;
    const [, content = ''] = version.split(' ');
    if (/[^0]/.test(content) && !EMPTY_FILES.includes(content)) byContent.set(content, name);
  }
  const found = new Map<string, CommittedFile[]>();
  let files: CommittedFile[] = [];
  for (let place = 0; place < fields.length; place += 1) {
    yield;
    const field = fields[place] ?? '';
    if (!field.startsWith(':')) {
      files = [];
      found.set(field, files);
      continue;
    }
    const [, mode, , content = '', status] = field.split(' ');
    place += 1;
    const name = fields[place] ?? '';
    const version = carried.get(name);
    const isOwn = version === `${mode} ${content}` || (version && status === 'A');
    const from = isOwn ? name : byContent.get(content);
    if (from !== undefined) files.push({ name, content, origin: `${from}\n${carried.get(from)}` });
  }
  return found;
}

/**
 * What came along open from the project's folder and is in commits of a chat, whose agent may have committed
 * all that lay there: files that the user has never committed, also where the agent has changed or moved them,
 * and what he has only begun in others.
 */
export async function findCommittedOwnFiles(
  worktree: string,
  commits: readonly string[],
): Promise<CommittedFiles> {
  const carried = await readCarriedChanges(worktree);
  if (carried.size === 0 || commits.length === 0) return new Map();
  const input = `${commits.join('\n')}\n`;
  const fields = await listWithGit(LIST, worktree, { input, encoding: 'latin1' });
  return inPieces(findInPieces(fields, carried));
}

/** Those that a commit of others doesn't have as well. */
export async function withoutFilesAt(
  worktree: string,
  files: readonly CommittedFile[],
  commit: string,
): Promise<CommittedFile[]> {
  const there = await objectsAt(
    worktree,
    commit,
    files.map(({ name }) => name),
  );
  return files.filter(({ name, content }) => there.get(name) !== content);
}
