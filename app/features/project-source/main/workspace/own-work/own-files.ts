import { type PausableWork, runWithPauses } from '../../../../../../base/common/pausable-work';
import { isChatWorktree, returnOnGitError, runGit } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';
import { listOf } from '../worktrees/carry-changes';
import { type Change, listChanges } from '../worktrees/commit-changes';
import { contentOf, filterFiles, readOpenVersions, STATUS } from '../worktrees/file-versions';
import { isSubmodule } from '../worktrees/submodule-at-commit';
import { readHead } from '../worktrees/take-over-state';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';
import { type Carried, readCarried, readCarriedLines } from './carried-files';
import { readFirstCommit } from './chat-notes';
import { digestLines, findContentsWithOnly } from './same-lines';
import { findHost, tipsOf } from './sent-to';

/** A version of a file that the chat has, committed or not. */
type ChatFile = Pick<Change, 'name' | 'version' | 'isNew'> & Partial<Pick<Change, 'commit'>>;

/** A file that would leave this computer with the chat's work, and is the user's own. */
export interface OwnFile extends ChatFile {
  /** Its name and version when it came along. */
  origin: string;
  /** No commit had the file when it came along. */
  isAdded: boolean;
  /** No commit had it, and the agent has changed or moved it. */
  isReworked: boolean;
  /** If the user has renamed the file without committing that, the origin of its other name. */
  renamed?: string;
}

/** Many files begin so. Git calls them by one of these ids, as the repository names its objects. */
const EMPTY_FILES = [
  'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391',
  '473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813',
];
export const isGone = (version = ''): boolean => version.startsWith('000000 ');
const hasText = (content: string): boolean =>
  /[^0]/.test(content) && !EMPTY_FILES.includes(content);

function* ownInPieces(
  files: readonly ChatFile[],
  { versions, added }: Carried,
  committed: readonly string[],
  undone: readonly Change[],
  ownContents: ReadonlySet<string>,
): PausableWork<OwnFile[]> {
  const byContent = new Map<string, string>();
  for (const name of added) {
    yield;
    const version = versions.get(name) ?? '';
    if (hasText(contentOf(version))) byContent.set(contentOf(version), `${name}\n${version}`);
  }
  const [copied, renamed] = [new Set<string>(), new Map<string, string>()];
  for (const entry of committed) {
    yield;
    const end = entry.indexOf('\t');
    const [content = '', name] = [entry.slice(0, end).split(' ')[2], entry.slice(end + 1)];
    const copy = byContent.get(content);
    if (copy) copied.add(content);
    const former = `${name}\n${versions.get(name)}`;
    if (copy && isGone(versions.get(name))) renamed.set(copy, former).set(former, copy);
  }
  // The user may have copied a committed file, which the chat has moved.
  for (const content of copied) byContent.delete(content);
  const [removed, written] = [new Set<string>(), new Map<string, string>()];
  for (const { name, version } of undone) {
    yield;
    const origin = `${name}\n${version}`;
    if (isGone(version)) removed.add(origin);
    else written.set(name, origin);
    if (hasText(contentOf(version))) byContent.set(contentOf(version), origin);
  }
  const own: OwnFile[] = [];
  for (const file of files) {
    yield;
    const { name, version, isNew } = file;
    const [same, former] = [`${name}\n${version}`, versions.get(name)];
    const isEdit = !added.has(name) && !isGone(version) && ownContents.has(contentOf(version));
    const isHis = former === version || isEdit || (isNew && added.has(name));
    const found = removed.has(same) ? same : byContent.get(contentOf(version));
    const origin =
      former && isHis ? `${name}\n${former}` : (found ?? ((isNew || isEdit) && written.get(name)));
    if (!origin) continue;
    own.push({
      ...file,
      origin,
      isAdded: added.has(partsOfOrigin(origin)[0]),
      isReworked: origin !== same && !isEdit,
      renamed: renamed.get(origin),
    });
  }
  return own;
}

/**
 * Lists those of the chat's files that are the user's own: they were uncommitted in the project's folder when the chat
 * began. If no commit had a file, it remains the user's under any name with the same content, and at its path even if it
 * has changed. If a commit had it, it's the user's as long as the chat has no other changes to it than the user's. What the
 * user had committed counts like uncommitted changes if the agent has undone the commit.
 */
async function listOwn(
  worktree: string,
  undone: readonly string[],
  listFiles: (carried: Carried) => Promise<readonly ChatFile[]>,
  commits?: readonly string[],
): Promise<OwnFile[]> {
  const carried = await readCarried(worktree);
  const { versions, added } = carried;
  if (versions.size + undone.length === 0) return [];
  const first = added.size > 0 ? await readFirstCommit(worktree) : '';
  const list = ['ls-tree', '-r', '-z', '--full-tree', first];
  const committed = first ? await listOf(worktree, ...list).catch(returnOnGitError([])) : [];
  const files = await listFiles(carried);
  const changes = await listChanges(worktree, undone);
  const undoneNames = new Set(changes.map(({ name }) => name));
  const isEdited = ({ name, version }: ChatFile) =>
    versions.has(name) ? !added.has(name) && versions.get(name) !== version : undoneNames.has(name);
  const edited = [...new Set(files.filter(isEdited).map(({ name }) => name))];
  const undoneLines = await digestLines({ worktree, names: edited, commits: undone });
  const known = new Set([...(await readCarriedLines(worktree)), ...undoneLines]);
  const ownContents = await findContentsWithOnly(known, { worktree, names: edited, commits });
  return runWithPauses(ownInPieces(files, carried, committed, changes, ownContents));
}

async function listCommits(worktree: string, ...range: string[]): Promise<string[]> {
  const list = ['rev-list', '--ignore-missing', '--max-count=1000', ...range, '--'];
  return (await runGit(list, worktree)).split('\n').filter(Boolean);
}

/** Of the user's commits with which a chat began, those that its agent has undone, and that nobody has sent. */
async function listUndone(worktree: string): Promise<string[]> {
  const first = await readFirstCommit(worktree);
  const range = ['--no-merges', first, '--not', 'HEAD'];
  if (!first || (await listCommits(worktree, ...range)).length === 0) return [];
  return listCommits(worktree, ...range, ...tipsOf(await findHost(worktree)));
}

function* openInPieces(
  entries: readonly string[],
  carried: Carried,
): PausableWork<Map<string, boolean>> {
  const open = new Map<string, boolean>();
  for (const entry of entries) {
    yield;
    const name = entry.slice(3);
    if (!name.endsWith('/')) open.set(name, /^(?:[?A]| A)/.test(entry));
  }
  for (const [name, version] of carried.versions) {
    yield;
    // The status leaves out submodules.
    if (isSubmodule(version)) open.set(name, carried.added.has(name));
  }
  return open;
}

/**
 * Lists the uncommitted files of a chat's worktree that are the user's own, by their names. It compares the versions in the
 * folder, as a commit of all changes contains these and not the staged ones.
 */
export async function findOwnFiles(worktree: string): Promise<ReadonlyMap<string, OwnFile>> {
  if (!isChatWorktree(worktree)) return new Map();
  const own = await listOwn(worktree, await listUndone(worktree), async (carried) => {
    const entries = await listOf(worktree, '--no-optional-locks', ...STATUS);
    const open = await runWithPauses(openInPieces(entries, carried));
    const versions = await readOpenVersions(worktree, [...open.keys()]);
    return Array.from(versions, ([name, version]) => ({
      name,
      version,
      isNew: open.get(name) === true,
    }));
  });
  return new Map(own.map((file) => [file.name, file]));
}

/** Lists the user's own files that are in the chat's folder as they were when the chat began. */
export const listOwnFiles = async (worktree: string): Promise<ReadonlyMap<string, OwnFile>> =>
  filterFiles(await findOwnFiles(worktree), (_, { isReworked }) => !isReworked);

/**
 * Lists the files of which a commit of only the staged changes can have the user's version. This leaves out a committed
 * file if the folder has another version of it than the staged one, which is then the chat's.
 */
export async function listStagedFiles(worktree: string): Promise<string[]> {
  const entries = await listOf(worktree, ...STATUS, '-uno', '--ignore-submodules=dirty');
  const staged = entries.filter((entry) => /^(?:A|[MDT] )/.test(entry));
  return staged.map((entry) => readablePath(entry.slice(3)));
}

/** Finds the user's own files in commits of a chat, by the IDs of these. The chat may have undone some of the user's. */
export async function findCommittedFiles(
  worktree: string,
  commits: readonly string[],
  undone: readonly string[],
): Promise<ReadonlyMap<string, readonly OwnFile[]>> {
  const found = new Map(commits.map((id): [string, OwnFile[]] => [id, []]));
  if (commits.length === 0) return found;
  const own = await listOwn(worktree, undone, () => listChanges(worktree, commits), commits);
  for (const file of own) found.get(file.commit ?? '')?.push(file);
  return found;
}

/** The name with which a file came along, and its version then. */
export function partsOfOrigin(origin: string): [name: string, version: string] {
  const end = origin.lastIndexOf('\n');
  return [origin.slice(0, end), origin.slice(end + 1)];
}

const keyOf = (name: string, version: string): string => {
  const content = contentOf(version);
  return hasText(content) ? content : `${name}\n${content}`;
};

/** Collects what identifies the files of some changes, the newest first, and the newest version of each by its name. */
function* sentFilesInPieces(
  changes: readonly Change[],
): PausableWork<[keys: ReadonlySet<string>, newest: ReadonlyMap<string, string>]> {
  const [keys, newest] = [new Set<string>(), new Map<string, string>()];
  for (const { name, version } of changes) {
    yield;
    keys.add(keyOf(name, version));
    if (!newest.has(name)) newest.set(name, version);
  }
  return [keys, newest];
}

/**
 * Returns a function that tells whether the host has received a file of the user's since the chat began, as the chat has
 * it or as it came along. What only other chats have sent doesn't count: the user has agreed to that for these chats.
 */
export async function findSentFiles(worktree: string) {
  const first = await readFirstCommit(worktree);
  const { branch } = await readHead(worktree);
  const { remotes } = await findHost(worktree);
  const tips = remotes.flatMap((name) => [
    `--exclude=${name}/${WORKTREE_BRANCH_PREFIX}*`,
    `--remotes=${name}`,
    `refs/remotes/${name}/${branch}`,
  ]);
  const commits = await listCommits(worktree, ...tips, ...(first ? [`^${first}`] : []));
  const changes = await listChanges(worktree, commits);
  const [keys, newest] = await runWithPauses(sentFilesInPieces(changes));
  return ({ name, version, origin, isAdded, isReworked }: OwnFile, isCommitted: boolean) => {
    // If the chat still committed an older version of a new file, its work would conflict with the newer one.
    const isOutdated = isAdded && !isReworked && (newest.get(name) ?? version) !== version;
    if (isOutdated && !isCommitted) return false;
    return keys.has(keyOf(name, version)) || keys.has(keyOf(...partsOfOrigin(origin)));
  };
}
