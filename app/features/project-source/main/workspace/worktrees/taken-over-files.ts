import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { someAtOnce } from '../../../../../../base/common/some-at-once';
import { lossOfCheckout, projectBeside } from '../../../../../../base/node/git';
import { statusAtOnce } from '../../../../../../base/node/status-of';
import { pathIn } from '../checkpoints/checkpoint-git';
import { wordsIn } from '../known-lines';
import { hadFirst } from './begun-files';
import { type Begun, originIn, readAgreed, readBegun, readCarriedChanges } from './carried-changes';
import {
  type CarryingChat,
  type CommittedFile,
  findCarried,
  readTexts,
} from './carried-in-commits';
import { isComparable, isOfPrograms, isWrittenAnew, readCarriedText } from './carried-texts';
import { listOf } from './carry-changes';
import { listOtherChats, readChatLog } from './chat-notes';
import { type Change, listChanges } from './commit-changes';
import {
  contentOf,
  type FileVersions,
  filterFiles,
  readOpenVersions,
  STATUS,
} from './file-versions';
import { findReworkedFiles, hasText, listNeverCommitted, MOST_NEW } from './reworked-files';
import { compareWith, type Original } from './similar-texts';

/** Git compares each with all that a commit changes. */
const MOST_NAMES = 200;
const MOST_COMPARED = 1000;
const FILES_AT_ONCE = 16;
const CHATS_AT_ONCE = 8;

function* sinceInPieces(
  entries: readonly string[],
  worktree: string,
  known: FileVersions,
  begun: Begun,
): Pieces<string[]> {
  const names: string[] = [];
  for (const entry of entries) {
    yield;
    const name = entry.slice(3);
    if (known.has(name) || isOfPrograms(name)) continue;
    const isNew = /^[?A!]/.test(entry);
    const noted = isNew && begun.get(name);
    const isTried = noted ? noted === '1' : hadFirst(worktree, name, isNew);
    if (!isTried && isComparable(projectBeside(worktree), name)) names.push(name);
  }
  return names;
}

interface OtherChat extends CarryingChat {
  /** Those that were made there. */
  commits: readonly string[];
}

/**
 * The project's folder with what has come to lie open there since the chat began: an agent can copy that, too. What
 * the chat had first the user has only tried.
 */
async function readFolderNow(worktree: string): Promise<OtherChat[]> {
  const path = projectBeside(worktree);
  const known = await readCarriedChanges(worktree);
  // Under another name his private files are ignored no more.
  const list = ['--no-optional-locks', ...STATUS, '--ignored=matching'];
  const entries = await listOf(path, ...list).catch(() => []);
  const begun = await readBegun(worktree);
  const since = await inPieces(sinceInPieces(entries, worktree, known, begun));
  const open = await readOpenVersions(path, since.slice(0, MOST_NEW));
  const carried = await filterFiles(open, (name) => !begun.has(originIn(open, name)));
  return carried.size > 0 ? [{ path, carried, begun: [], commits: [] }] : [];
}

/** Those from which an agent can have taken over what is the user's, without what he has agreed there to send. */
async function readOtherChats(worktree: string): Promise<OtherChat[]> {
  const chats: OtherChat[] = [];
  for (const path of await listOtherChats(worktree)) {
    const all = await readCarriedChanges(path);
    if (all.size === 0) continue;
    const agreed = await readAgreed(path);
    const isHis = (name: string) => !agreed.has(originIn(all, name)) && !isWrittenAnew(path, name);
    const carried = await filterFiles(all, isHis);
    if (carried.size === 0) continue;
    const log = await readChatLog(path);
    const idsOf = (steps: RegExp) => [...log.matchAll(steps)].map(([, id = '']) => id);
    const [begun, commits] = [idsOf(/^0+ (\w+)/gm).slice(0, 1), idsOf(/^\w+ (\w+) .*\tcommit/gm)];
    chats.push({ path, carried, begun, commits });
  }
  return chats;
}

/** What a chat's work makes of a file. */
export type Version = Pick<Change, 'name' | 'content' | 'isNew'>;

type Own = CommittedFile;

/** Of what another chat has committed; also what it has made of a new file later. */
async function findInCommits(
  worktree: string,
  chat: OtherChat,
  changes: readonly Change[],
): Promise<Own[]> {
  if (changes.length === 0) return [];
  const own = [...(await findCarried(worktree, changes, chat)).values()].flat();
  const added = new Set(changes.filter(({ isNew }) => isNew).map(({ name }) => name));
  const origins = new Map(own.map(({ name, origin }) => [name, origin]));
  const later = changes.flatMap(({ name, content }) => {
    const origin = added.has(name) && hasText(content) && origins.get(name);
    return origin ? [{ name, content, origin }] : [];
  });
  return [...own, ...later];
}

/** Of what lies open in another chat's folder. */
async function findInFolder(
  { path, carried }: OtherChat,
  files: readonly Version[],
): Promise<Own[]> {
  const isThere = ({ name, isNew }: Version) => isNew && statusAtOnce(pathIn(path, name))?.isFile();
  const names = files.filter(isThere).map(({ name }) => name);
  if (names.length === 0 || lossOfCheckout(path, true)) return [];
  const open = await readOpenVersions(path, names);
  const same = files.filter(({ name, content }) => open.get(name)?.endsWith(` ${content}`));
  if (same.length === 0) return [];
  const added = new Map(same.map(({ name }) => [name, open.get(name) ?? '']));
  const reworked = await findReworkedFiles(path, carried, added, (name) =>
    isComparable(path, name),
  );
  return same.flatMap(({ name, content }) => {
    const from = carried.has(name) ? name : reworked.get(name);
    return from === undefined ? [] : [{ name, content, origin: originIn(carried, from) }];
  });
}

/** Of the files those that are what came along to another chat, also under other names. */
function* sameInPieces(
  files: readonly Version[],
  carried: FileVersions,
): Pieces<Map<Version, Own>> {
  const names = new Map<string, string>();
  for (const [name, version] of carried) {
    yield;
    names.set(contentOf(version), name);
  }
  const same = new Map<Version, Own>();
  for (const file of files) {
    yield;
    const { name, content } = file;
    const from = contentOf(carried.get(name)) === content ? name : names.get(content);
    if (from !== undefined) same.set(file, { ...file, origin: originIn(carried, from) });
  }
  return same;
}

/** All that is the user's in other chats, and has a content or a name of these files. */
async function findInChats(
  worktree: string,
  chats: readonly OtherChat[],
  files: readonly Version[],
): Promise<Own[]> {
  const contents = [...new Set(files.map(({ content }) => content))].slice(0, MOST_NEW);
  const names = files.filter(({ isNew }) => isNew).map(({ name }) => name);
  const commits = [...new Set(chats.flatMap((chat) => chat.commits))];
  const lists = await Promise.all([
    listChanges(worktree, commits, { contents }),
    names.length > 0 ? listChanges(worktree, commits, { names: names.slice(0, MOST_NAMES) }) : [],
  ]);
  const shared = lists.flat();
  const sharedNames = [...new Set(shared.map(({ name }) => name))];
  const all =
    sharedNames.length > 0 ? await listChanges(worktree, commits, { names: sharedNames }) : [];
  const own = await someAtOnce(CHATS_AT_ONCE, chats, async (chat): Promise<Own[]> => {
    const { carried } = chat;
    const same = await inPieces(sameInPieces(files, carried));
    const others = files.filter((file) => !same.has(file));
    const isMade = new Set(chat.commits);
    const ofChat = shared.filter(({ commit }) => isMade.has(commit));
    const isShared = new Set(ofChat.map(({ name }) => name));
    const changes = all.filter(({ commit, name }) => isMade.has(commit) && isShared.has(name));
    return [
      ...same.values(),
      ...(await findInFolder(chat, others)),
      ...(await findInCommits(worktree, chat, changes)),
    ];
  });
  return own.flat();
}

/** The texts that came along to other chats alone, and that no commit has. */
async function readTheirs(
  { worktree, readBases }: Work,
  chats: readonly OtherChat[],
): Promise<Original[]> {
  const seen = new Set<string>();
  const isFirst = (_name: string, version: string) =>
    !/^0+ /.test(version) && !seen.has(version) && !!seen.add(version);
  await filterFiles(await readCarriedChanges(worktree), isFirst);
  const versions = new Map<string, string>();
  const files: { path: string; name: string; version: string }[] = [];
  for (const { path, carried } of chats) {
    for (const [name, version] of await filterFiles(carried, isFirst)) {
      versions.set(name, version);
      files.push({ path, name, version });
    }
  }
  if (files.length === 0) return [];
  const isOpen = new Set(await listNeverCommitted(worktree, versions, await readBases()));
  const open = files.filter(({ name }) => isOpen.has(name)).slice(0, MOST_COMPARED);
  const texts = await someAtOnce(FILES_AT_ONCE, open, async ({ path, name, version }) => ({
    name: `${name}\n${version}`,
    text: await readCarriedText(path, [name, version]),
    isThere: true,
  }));
  return texts.filter(({ text }) => text);
}

interface Work {
  worktree: string;
  readFiles: () => Promise<readonly Version[]>;
  readTexts: (files: readonly Version[]) => AsyncIterable<[Version, string]>;
  /** The commits on which the work was done. */
  readBases: () => Promise<readonly string[]>;
}

/** New files that an agent has changed once more after it has taken them over. */
async function findChanged(
  work: Work,
  chats: readonly OtherChat[],
  own: readonly Own[],
  files: readonly Version[],
): Promise<[content: string, origin: string][]> {
  if (files.length === 0) return [];
  const names = new Set(files.map(({ name }) => name));
  const originals: Original[] = [];
  const committed = own.filter(({ name }) => names.has(name));
  for await (const [{ origin }, text] of readTexts(work.worktree, committed))
    originals.push({ name: origin, text, isThere: false });
  originals.push(...(await readTheirs(work, chats)));
  if (originals.length === 0) return [];
  // With the name of one of his, nothing in it is only how the project writes such files.
  const findOrigin = await compareWith(originals, async () => '');
  const found: [string, string][] = [];
  for await (const [{ content }, text] of work.readTexts(files)) {
    const origin = await findOrigin(text);
    if (origin) found.push([content, origin]);
  }
  return found;
}

/** Notes of the other files what they were before. */
function* withoutListed(
  found: Map<string, string>,
  list: readonly string[],
  former: Map<string, string>,
): Pieces<void> {
  for (const entry of list) {
    yield;
    const content = entry.split(/[ \t]/, 3)[2] ?? '';
    found.delete(content);
    const name = entry.slice(entry.indexOf('\t') + 1);
    if (former.has(name)) former.set(name, content);
  }
}

/** Takes out what has the same words as before: both can have run the same formatter. */
async function withoutFormatted(
  { worktree, readTexts: readNow }: Work,
  found: Map<string, string>,
  files: readonly Version[],
  former: ReadonlyMap<string, string>,
): Promise<void> {
  const changed = files.filter(({ name, content }) => found.has(content) && former.get(name));
  const before = changed.map(({ name }) => ({ name, content: former.get(name) ?? '' }));
  const words = new Map<string, string>();
  for await (const [{ name }, text] of readTexts(worktree, before)) words.set(name, wordsIn(text));
  for await (const [{ name, content }, text] of readNow(changed))
    if (wordsIn(text) === words.get(name)) found.delete(content);
}

/**
 * What the project's other chats tell of a chat's work, by the contents of the files: whatever is the user's own
 * there is so here, by whatever road an agent has taken it over, but for what he has agreed there to send, or has
 * committed before.
 */
export async function findTakenOver(work: Work): Promise<ReadonlyMap<string, string>> {
  const { worktree, readFiles, readBases } = work;
  const chats = [...(await readOtherChats(worktree)), ...(await readFolderNow(worktree))];
  const files =
    chats.length > 0 ? (await readFiles()).filter(({ content }) => hasText(content)) : [];
  if (files.length === 0) return new Map();
  const own = await findInChats(worktree, chats, files);
  const found = new Map(own.map(({ content, origin }) => [content, origin]));
  const others = files.filter(({ content, isNew }) => isNew && !found.has(content));
  for (const [content, origin] of await findChanged(work, chats, own, others.slice(0, MOST_NEW)))
    found.set(content, origin);
  const changed = files.filter(({ content, isNew }) => !isNew && found.has(content));
  const former = new Map(changed.map(({ name }) => [name, '']));
  for (const base of found.size > 0 ? await readBases() : []) {
    const list = await listOf(worktree, 'ls-tree', '-r', '-z', '--full-tree', base);
    await inPieces(withoutListed(found, list, former));
  }
  await withoutFormatted(work, found, changed, former);
  return found;
}
