import { readdir, readFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { commonFolderOf, gitFolderOf, listWithGit } from '../../../../../../base/node/git';
import { answerOf, runCheckpointGit } from '../checkpoints/checkpoint-git';
import { readAgreed, readCarriedChanges } from './carried-changes';
import { isComparable, LARGEST_TEXT } from './carried-texts';
import { type FileVersions, RAW_LIST } from './file-versions';
import { compareWithOwn, EMPTY_FILES, listNeverCommitted, MOST_NEW } from './reworked-files';
import { isSubmodule } from './submodule-at-commit';

/** Git may not answer more than four times as much. */
const BYTES_AT_ONCE = 16 * 1024 * 1024;

/** A file of the user's own that is in a commit of the chat's. */
export interface CommittedFile {
  name: string;
  content: string;
  /** Its name and version when it came along. */
  origin: string;
}

/** By the ids of the commits. */
type CommittedFiles = ReadonlyMap<string, readonly CommittedFile[]>;

interface Change {
  commit: string;
  name: string;
  /** As a carried one is noted. */
  version: string;
  content: string;
  isNew: boolean;
}

/** Of a merge what none of its parents has: whoever ends one can add all that lies open. */
const LIST = ['diff-tree', '--stdin', '-r', '-c', '--root', ...RAW_LIST];

const listChanges = (worktree: string, commits: readonly string[]): Promise<string[]> =>
  listWithGit(LIST, worktree, { input: `${commits.join('\n')}\n`, encoding: 'latin1' });

function* changesInPieces(fields: readonly string[], see: (change: Change) => void): Pieces<void> {
  let commit = '';
  for (let place = 0; place < fields.length; place += 1) {
    yield;
    const field = fields[place] ?? '';
    if (!field.startsWith(':')) {
      commit = field;
      continue;
    }
    // A colon, a mode and a content for each parent, before those of the commit.
    const parents = field.lastIndexOf(':') + 1;
    const parts = field.split(' ');
    const content = parts[2 * parents + 1] ?? '';
    place += 1;
    see({
      commit,
      name: fields[place] ?? '',
      version: `${parts[parents]} ${content}`,
      content,
      isNew: /^A+$/.test(parts.at(-1) ?? ''),
    });
  }
}

interface Found {
  own: Map<string, CommittedFile[]>;
  /** All names that the commits change, and those under which the files have come along. */
  names: Set<string>;
  /** New files that are none of the user's to the letter. */
  others: Change[];
}

function note({ own }: Found, { commit, name, content }: Change, from: string, version = ''): void {
  const file = { name, content, origin: `${from}\n${version}` };
  const files = own.get(commit);
  if (files) files.push(file);
  else own.set(commit, [file]);
}

function* findInPieces(fields: readonly string[], carried: FileVersions): Pieces<Found> {
  const byContent = new Map<string, string>();
  for (const [name, version] of carried) {
    yield;
    const [, content = ''] = version.split(' ');
    if (/[^0]/.test(content) && !EMPTY_FILES.includes(content)) byContent.set(content, name);
  }
  const found: Found = { own: new Map(), names: new Set(), others: [] };
  yield* changesInPieces(fields, (change) => {
    const { name, version, content, isNew } = change;
    const known = carried.get(name);
    const from = known === version || (known && isNew) ? name : byContent.get(content);
    found.names.add(name);
    if (from !== undefined) {
      found.names.add(from);
      note(found, change, from, carried.get(from));
    } else if (isNew && !isSubmodule(version)) found.others.push(change);
  });
  return found;
}

/** Of the changed files those that may be texts, with their bytes, one for each character. */
async function* readTexts(
  worktree: string,
  changes: readonly Change[],
): AsyncGenerator<[Change, string]> {
  const ask = async (how: string, some: readonly Change[]) => {
    const stdin = some.map(({ content }) => `${content}\n`).join('');
    return answerOf(runCheckpointGit(['cat-file', how], worktree, { stdin }));
  };
  const sizes = (await ask('--batch-check=%(objectsize)', changes)).split('\n').map(Number);
  const isText = (place: number) => (sizes[place] ?? 0) > 0 && (sizes[place] ?? 0) <= LARGEST_TEXT;
  const places = [...changes.keys()].filter(isText);
  while (places.length > 0) {
    let [count, total] = [0, 0];
    while (count < places.length && total < BYTES_AT_ONCE)
      total += sizes[places[count++] ?? 0] ?? 0;
    const some = places.splice(0, count).flatMap((place) => changes[place] ?? []);
    const answer = await ask('--batch=%(objectsize)', some);
    let end = 0;
    for (const change of some) {
      const start = answer.indexOf('\n', end) + 1;
      const size = Number(answer.slice(end, start));
      end = start + size + 1;
      yield [change, answer.slice(start, start + size)];
    }
  }
}

/** What came along to one chat. */
async function findInCommits(
  worktree: string,
  commits: readonly string[],
): Promise<CommittedFiles> {
  if (commits.length === 0) return new Map();
  const carried = await readCarriedChanges(worktree);
  if (carried.size === 0) return new Map();
  const found = await inPieces(findInPieces(await listChanges(worktree, commits), carried));
  const { names, others } = found;
  const own = others.length > 0 ? await listNeverCommitted(worktree, carried) : [];
  if (own.length === 0) return found.own;
  const isThere = (name: string) => names.has(name) || isComparable(worktree, name);
  const originOf = await compareWithOwn(worktree, carried, own, isThere);
  for await (const [change, text] of readTexts(worktree, others.slice(0, MOST_NEW))) {
    const from = await originOf(text);
    if (from !== undefined) note(found, change, from, carried.get(from));
  }
  return found.own;
}

/** The project's other worktrees in which some of the commits were made, with those. */
async function listMadeElsewhere(
  worktree: string,
  commits: readonly string[],
): Promise<[string, string[]][]> {
  const own = gitFolderOf(worktree);
  const all = join(own ? await commonFolderOf(own) : worktree, 'worktrees');
  const found: [string, string[]][] = [];
  for (const name of await readdir(all).catch(() => [])) {
    if (name === basename(own ?? '')) continue;
    const read = (file: string) => readFile(join(all, name, file), 'utf8').catch(() => '');
    const states = new Set((await read('logs/HEAD')).match(/(?<=^\w+ )\w+/gm));
    const made = commits.filter((id) => states.has(id));
    if (made.length === 0) continue;
    const other = dirname(resolve(all, name, (await read('gitdir')).trim()));
    if (gitFolderOf(other)) found.push([other, made]);
  }
  return found;
}

/**
 * What came along open from the project's folder and is in commits of a chat, whose agent may have committed
 * all that lay there: files that the user has never committed, also where the agent has changed or moved them,
 * and what he has only begun in others. Where it has merged the work of another chat, the same counts for that,
 * but for what he has agreed there to send.
 */
export async function findCommittedOwnFiles(
  worktree: string,
  commits: readonly string[],
): Promise<CommittedFiles> {
  if (commits.length === 0) return new Map();
  const found = new Map(await findInCommits(worktree, commits));
  for (const [other, made] of await listMadeElsewhere(worktree, commits)) {
    const agreed = await readAgreed(other);
    for (const [commit, files] of await findInCommits(other, made)) {
      const unasked = files.filter(({ origin }) => !agreed.has(origin));
      if (unasked.length > 0 && !found.has(commit)) found.set(commit, unasked);
    }
  }
  return found;
}

const keyOf = ({ name, content }: Pick<CommittedFile, 'name' | 'content'>) => `${name}\n${content}`;

function* keysInPieces(fields: readonly string[]): Pieces<ReadonlySet<string>> {
  const keys = new Set<string>();
  yield* changesInPieces(fields, (change) => keys.add(keyOf(change)));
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
