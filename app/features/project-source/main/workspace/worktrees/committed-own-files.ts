import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { listWithGit } from '../../../../../../base/node/git';
import { answerOf, runCheckpointGit } from '../checkpoints/checkpoint-git';
import { readAgreed, readCarriedChanges } from './carried-changes';
import { isComparable, LARGEST_TEXT } from './carried-texts';
import { type FileVersions, RAW_LIST } from './file-versions';
import { listOtherWorktrees } from './linked-worktrees';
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
  /** By whom and when it was made; that stays where it is picked. */
  author: string;
  name: string;
  /** As a carried one is noted. */
  version: string;
  content: string;
  isNew: boolean;
}

/** Of a merge what none of its parents has: whoever ends one can add all that lies open. */
const LIST = ['diff-tree', '--stdin', '-r', '-c', '--root', ...RAW_LIST, '--format=%H %ae> %at'];

const listChanges = (worktree: string, commits: readonly string[]): Promise<string[]> =>
  listWithGit(LIST, worktree, { input: `${commits.join('\n')}\n`, encoding: 'latin1' });

function* changesInPieces(fields: readonly string[], see: (change: Change) => void): Pieces<void> {
  let [commit, author] = ['', ''];
  for (let place = 0; place < fields.length; place += 1) {
    yield;
    // The first one follows its commit on a line of its own.
    const field = (fields[place] ?? '').trimStart();
    if (!field.startsWith(':')) {
      const blank = field.indexOf(' ');
      [commit, author] = [field.slice(0, blank), field.slice(blank + 1)];
      continue;
    }
    // A colon, a mode and a content for each parent, before those of the commit.
    const parents = field.lastIndexOf(':') + 1;
    const parts = field.split(' ');
    const content = parts[2 * parents + 1] ?? '';
    place += 1;
    see({
      commit,
      author,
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

function* findInPieces(
  fields: readonly string[],
  carried: FileVersions,
  isMadeThere: (change: Change) => boolean,
): Pieces<Found> {
  const byContent = new Map<string, string>();
  for (const [name, version] of carried) {
    yield;
    const [, content = ''] = version.split(' ');
    if (/[^0]/.test(content) && !EMPTY_FILES.includes(content)) byContent.set(content, name);
  }
  const found: Found = { own: new Map(), names: new Set(), others: [] };
  const originOf = (change: Change): string | undefined => {
    const { name, version, content, isNew } = change;
    const known = carried.get(name);
    const isSame = known === version;
    // The user can have committed it since: what others move or change then is no secret any more.
    if (!isMadeThere(change)) return isSame && isNew && byContent.has(content) ? name : undefined;
    return isSame || (known && isNew) ? name : byContent.get(content);
  };
  yield* changesInPieces(fields, (change) => {
    const { name, version, isNew } = change;
    const from = originOf(change);
    found.names.add(name);
    if (from !== undefined) {
      found.names.add(from);
      note(found, change, from, carried.get(from));
    } else if (isNew && !isSubmodule(version) && isMadeThere(change)) found.others.push(change);
  });
  return found;
}

interface Text {
  change: Change;
  size: number;
}

const readContents = (worktree: string, how: string, changes: readonly Change[]) => {
  const stdin = changes.map(({ content }) => `${content}\n`).join('');
  return answerOf(runCheckpointGit(['cat-file', how], worktree, { stdin }));
};

/** Of the changed files those that may be texts. */
async function listTexts(worktree: string, changes: readonly Change[]): Promise<Text[]> {
  if (changes.length === 0) return [];
  const sizes = await readContents(worktree, '--batch-check=%(objectsize)', changes);
  const all = sizes.split('\n').map(Number);
  const texts = changes.map((change, place) => ({ change, size: all[place] ?? 0 }));
  return texts.filter(({ size }) => size > 0 && size <= LARGEST_TEXT);
}

/** With their bytes, one for each character. */
async function* readTexts(
  worktree: string,
  texts: readonly Text[],
): AsyncGenerator<[Change, string]> {
  const rest = [...texts];
  while (rest.length > 0) {
    let [count, total] = [0, 0];
    while (count < rest.length && total < BYTES_AT_ONCE) total += rest[count++]?.size ?? 0;
    const some = rest.splice(0, count);
    const changes = some.map(({ change }) => change);
    const answer = await readContents(worktree, '--batch=%(objectsize)', changes);
    let end = 0;
    for (const { change, size } of some) {
      const start = answer.indexOf('\n', end) + 1;
      end = start + size + 1;
      yield [change, answer.slice(start, start + size)];
    }
  }
}

/** What came along to one chat; of commits that weren't made there only new files that are the same to the letter. */
async function findCarried(
  worktree: string,
  changes: () => Promise<readonly string[]>,
  isMadeThere: (change: Change) => boolean,
): Promise<CommittedFiles> {
  const carried = await readCarriedChanges(worktree);
  if (carried.size === 0) return new Map();
  const found = await inPieces(findInPieces(await changes(), carried, isMadeThere));
  const { names, others } = found;
  const [texts, own] = await Promise.all([
    listTexts(worktree, others.slice(0, MOST_NEW)),
    others.length > 0 ? listNeverCommitted(worktree, carried) : [],
  ]);
  if (texts.length === 0 || own.length === 0) return found.own;
  const isThere = (name: string) => names.has(name) || isComparable(worktree, name);
  const originOf = await compareWithOwn(worktree, carried, own, isThere);
  for await (const [change, text] of readTexts(worktree, texts)) {
    const from = await originOf(text);
    if (from !== undefined) note(found, change, from, carried.get(from));
  }
  return found.own;
}

/** At which commits a worktree has been, and by whom and when they were made. */
async function readSteps(gitFolder: string): Promise<ReadonlySet<string>> {
  const log = await readFile(join(gitFolder, 'logs/HEAD'), 'utf8').catch(() => '');
  const steps = log.matchAll(/^\w+ (\w+) .*?<(.*?> \d+)/gm);
  return new Set([...steps].flatMap(([, commit = '', author = '']) => [commit, author]));
}

/**
 * What came along open from the project's folder and is in commits of a chat, whose agent may have committed
 * all that lay there: files that the user has never committed, also where the agent has changed or moved them,
 * and what he has only begun in others. Where it has merged or picked the work of another chat, the same counts
 * for that, and new files alone, as they came along, where it has squashed it; but for what he has agreed there to
 * send.
 */
export async function findCommittedOwnFiles(
  worktree: string,
  commits: readonly string[],
): Promise<CommittedFiles> {
  if (commits.length === 0) return new Map();
  let listing: Promise<string[]> | undefined;
  const changes = () => (listing ??= listChanges(worktree, commits));
  const found = new Map(await findCarried(worktree, changes, () => true));
  for (const { path: other, gitFolder } of await listOtherWorktrees(worktree)) {
    const made = await readSteps(gitFolder);
    const isMadeThere = ({ commit, author }: Change) => made.has(commit) || made.has(author);
    const files = await findCarried(other, changes, isMadeThere);
    const agreed = files.size > 0 ? await readAgreed(other) : new Set();
    for (const [commit, some] of files) {
      const known = found.get(commit) ?? [];
      const names = new Set(known.map(({ name }) => name));
      const unasked = some.filter(({ name, origin }) => !names.has(name) && !agreed.has(origin));
      if (unasked.length > 0) found.set(commit, [...known, ...unasked]);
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
