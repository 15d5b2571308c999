import { basename } from 'node:path';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  isChatWorktree,
  isConfirmedByGit,
  projectOfWorktree,
  runGit,
} from '../../../../../../base/node/git';
import { HAS_MADE } from '../../publishing/replaced-commit';
import { findStarterCommit } from '../../starters/starter-baseline';
import { checkedOutBranch } from '../branch-names';
import { readHead } from '../worktrees/take-over-state';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';
import { headsOfChats, readFirstCommit } from './chat-notes';
import { findCommittedFiles, type OwnFile } from './own-files';
import { withoutSame } from './same-lines';
import { findHost, type Host, tipsOf } from './sent-to';

export interface OwnCommit {
  id: string;
  /** What it is called. */
  subject: string;
  /** The chat began on it, and neither his branch nor his folder has its change any more. */
  isTakenBack: boolean;
  /** It is the chat's, but has these files of the user's own. */
  files?: readonly OwnFile[];
}

export interface OwnCommits {
  /** The user's branch on which the work began, or his own that is checked out; empty where nobody knows. */
  branch: string;
  /** The newest first. */
  commits: OwnCommit[];
  /** Nothing of the project was ever sent. */
  isHostEmpty?: boolean;
  /** The remote to which they would go, unless it is the origin. */
  otherRemote?: string;
  /** With which commit all ends that he has taken back, where the chat has nothing of its own before it. */
  lastTakenBack?: string;
}

/** Nobody reads the names of more, and nobody waits for more to be compared. */
const MOST_COMMITS = 5000;
const MOST_MADE = 1000;

const linesOf = (text: string): string[] => text.split('\n').filter(Boolean);

interface UnsentCommit {
  id: string;
  parents: readonly string[];
  /** His address and time, which a commit keeps when it is amended or rebased. */
  author: string;
  time: number;
  subject: string;
}

/** What the host lacks of some commits and of all before them, the newest first. */
async function listUnsent(
  checkout: string,
  tips: readonly string[],
  host: Host,
): Promise<UnsentCommit[]> {
  const format = '--format=%H%x09%P%x09%at %ae%x09%ct%x09%s';
  const list = ['log', '--date-order', '--ignore-missing', `--max-count=${MOST_COMMITS}`, format];
  const whole = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const log = await runGit([...list, ...tips, '--not', ...tipsOf(host), '--'], checkout, whole);
  return linesOf(log).map((line) => {
    const [id = '', parents = '', author = '', time, ...subject] = line.split('\t');
    return {
      id,
      parents: parents.split(' '),
      author,
      time: Number(time),
      subject: subject.join('\t'),
    };
  });
}

/** Of these the ones that a commit has before it, and the commit itself. */
function reachedFrom(tips: readonly string[], commits: readonly UnsentCommit[]): UnsentCommit[] {
  const reached = new Set(tips);
  // Each comes before its parents.
  return commits.filter(({ id, parents }) => {
    if (!reached.has(id)) return false;
    for (const parent of parents) reached.add(parent);
    return true;
  });
}

/** How git notes that somebody has made a new commit, and that he has made one anew. */
const IS_NEW = /^(?:commit(?: \((?:initial|merge)\))?|revert|am): /;
const IS_ANEW = /^(?:commit \(amend\)|rebase|cherry-pick)/;

/**
 * Says of commits whether they are the user's: they weren't made in a chat, by git's log of the project's chats and of
 * their branches. What was rebased or amended since has its author and time.
 */
async function readMakers(checkout: string, { first, before }: Unsent) {
  const branches = `--branches=${WORKTREE_BRANCH_PREFIX}*`;
  const list = ['log', '--walk-reflogs', '--ignore-missing'];
  const format = '--format=%gD%x09%H%x09%at %ae%x09%ct%x09%gs';
  const log = await runGit(
    [...list, format, 'HEAD', ...headsOfChats(checkout), branches, '--'],
    checkout,
  );
  const steps = linesOf(log).map((step) => {
    const [place = '', id = '', author = '', time, words = ''] = step.split('\t');
    return { place, id, author, time: Number(time), words };
  });
  const isNew = steps.filter(({ words }) => IS_NEW.test(words));
  const authors = new Set(isNew.map(({ author }) => author));
  const isAnew = steps.filter(({ author, words }) => IS_ANEW.test(words) && authors.has(author));
  const made = new Set([...isNew, ...isAnew].map(({ id }) => id));
  const his = new Set(before.flatMap(({ id, author }) => (made.has(id) ? [] : [author])));
  // Git forgets its log in time: what is older than that, and came after the chat began, was made there.
  const oldest = steps.findLast(({ place }) => place.startsWith('HEAD@'));
  const isWhole = !first || oldest?.words === '';
  const forgotten = isWhole ? 0 : (oldest?.time ?? Number.POSITIVE_INFINITY);
  const isBegun = ({ author }: UnsentCommit) => his.has(author);
  const isHis = (commit: UnsentCommit) =>
    !made.has(commit.id) &&
    (isBegun(commit) || !(authors.has(commit.author) || commit.time <= forgotten));
  const isOfChat = new Set(steps.flatMap(({ id, words }) => (HAS_MADE.test(words) ? [id] : [])));
  return { isHis, isBegun, made: [...made], isOfChat };
}

const ALL_HIS = { isHis: () => true, isBegun: () => true, made: [], isOfChat: new Set<string>() };

/** What began on another chat's branch goes on with that one's work: the user's is behind them all. */
function findBase(checkout: string, current: string, { bases }: Host): string {
  const isChats = (name: string) => name.startsWith(WORKTREE_BRANCH_PREFIX);
  // An agent can have made another branch.
  let branch = isChats(current) ? current : WORKTREE_BRANCH_PREFIX + basename(checkout);
  const seen = new Set<string>();
  while (isChats(branch) && !seen.has(branch)) {
    seen.add(branch);
    branch = bases.of(branch) ?? '';
  }
  return isChats(branch) ? '' : branch;
}

/** What the host lacks of a checkout's commits. */
interface Unsent {
  commits: readonly UnsentCommit[];
  /** With which the chat began; empty where nobody knows, and in the user's own folder. */
  first: string;
  /** Those on which it began, as they were then. */
  before: readonly UnsentCommit[];
  isHostEmpty: boolean;
}

async function readUnsent(checkout: string, head: string, host: Host): Promise<Unsent> {
  const first = isChatWorktree(checkout) ? await readFirstCommit(checkout) : '';
  const tips = [head, ...(first ? [first] : [])];
  const listing = await listUnsent(checkout, tips, host);
  const answer = (all: readonly UnsentCommit[], trunk?: readonly string[]): Unsent => ({
    commits: reachedFrom([head, ...(trunk ?? [])], all),
    first,
    before: reachedFrom([first], all),
    isHostEmpty: trunk !== undefined,
  });
  const isWhole = listing.length === MOST_COMMITS || listing.some(({ parents }) => !parents[0]);
  const find = (...refs: string[]) =>
    runGit(['for-each-ref', '--count=1', '--format=%(objectname)', ...refs], checkout);
  const there = host.remotes.map((name) => `refs/remotes/${name}/`);
  if (!isWhole || (there.length > 0 && (await find(...there)))) return answer(listing);
  // An empty repository gets the trunk first.
  const trunk = linesOf(await find('refs/heads/main', 'refs/heads/master'));
  return answer(await listUnsent(checkout, [...tips, ...trunk], host), trunk);
}

const idsOf = (commits: readonly UnsentCommit[]) => commits.map(({ id }) => id);

/** Those of the commits, the newest first, whose change a branch lacks. */
async function withoutBranch(
  checkout: string,
  ids: readonly string[],
  branch: string,
): Promise<string[]> {
  if (ids.length === 0) return [];
  const list = ['rev-list', '--ignore-missing', ...ids, '--not', branch, '--'];
  const unreached = new Set(linesOf(await runGit(list, checkout)));
  const open = ids.filter((id) => unreached.has(id));
  return withoutSame(checkout, open, [branch]);
}

/** Of his commits with which the chat began, what neither his branch nor his folder has any more. */
async function findTakenBack(
  checkout: string,
  base: string,
  begun: readonly UnsentCommit[],
  { commits, before }: Unsent,
  { isHis, isOfChat }: Awaited<ReturnType<typeof readMakers>>,
) {
  const known = new Set(idsOf(before));
  const byAuthor = new Map(before.map(({ id, author }) => [author, id]));
  // The agent may have put something into it; others came as he has amended them himself.
  const isChanged = (id: string) => !known.has(id) && isOfChat.has(id);
  const formerOf = ({ id, author }: UnsentCommit) =>
    isChanged(id) ? (byAuthor.get(author) ?? id) : id;
  const without = async (some: readonly UnsentCommit[], ref: string) => {
    const missing = new Set(await withoutBranch(checkout, idsOf(some), ref));
    const open = some.filter(({ id }) => missing.has(id));
    const former = new Set(await withoutBranch(checkout, open.map(formerOf), ref));
    return open.filter((one) => former.has(formerOf(one)));
  };
  const missing = base ? await without(begun, `refs/heads/${base}`) : begun;
  const takenBack = await without(missing, 'main-worktree/HEAD');
  const find = ['show-ref', '--verify', '--quiet', `refs/heads/${base}`];
  const isOnBase =
    base !== '' &&
    takenBack.length === missing.length &&
    (missing.length === 0 || (await isConfirmedByGit(runGit(find, checkout))));
  const branch = isOnBase ? base : ((await checkedOutBranch(projectOfWorktree(checkout))) ?? '');
  const found = { branch, takenBack: new Set(takenBack) };
  const [last] = takenBack;
  if (!branch || !last || !reachedFrom([last.id], commits).every(isHis)) return found;
  const changed = idsOf(takenBack).filter(isChanged);
  const isMixed = (await withoutSame(checkout, changed, idsOf(before).slice(0, 1))).length > 0;
  return isMixed ? found : { ...found, lastTakenBack: last.id };
}

/**
 * The user's own commits that would go to the origin with a checkout's branch, or to where a push takes it, and
 * that nobody has sent there yet. In his own folder they all are his; of a chat's those that weren't made in a chat.
 */
export async function findOwnCommits(checkout: string, isPush = false): Promise<OwnCommits> {
  const { branch: current, commit: head } = await readHead(checkout);
  const nothing = { branch: current ?? '', commits: [] };
  if (!head) return nothing;
  const host = await findHost(checkout, isPush ? nothing.branch : '');
  const unsent = await readUnsent(checkout, head, host);
  const { commits, before, isHostEmpty } = unsent;
  if (commits.length === 0) return nothing;
  const isOfChat = isChatWorktree(checkout);
  const makers = isOfChat ? await readMakers(checkout, unsent) : ALL_HIS;
  const { isHis, isBegun, made } = makers;
  const starter = isHostEmpty ? await findStarterCommit(checkout) : '';
  const open = commits.filter((one) => one.parents.length < 2 && one.id !== starter && isHis(one));
  const sent = isHostEmpty ? [] : tipsOf(host);
  // He may have tried a chat's work, and committed that on the branch that the agent has merged.
  const since = idsOf(open.filter((one) => !isBegun(one)));
  const missing = new Set([
    ...(await withoutSame(checkout, idsOf(open.filter(isBegun)), sent)),
    ...(await withoutSame(checkout, since, sent, made.slice(0, MOST_MADE))),
  ]);
  const his = open.filter(({ id }) => missing.has(id));
  const toOwn = ({ id, subject }: UnsentCommit, isTakenBack = false) => ({
    id,
    subject,
    isTakenBack,
  });
  const otherRemote = host.remotes[0] === 'origin' ? undefined : host.remotes[0];
  const told = { isHostEmpty, otherRemote };
  if (!isOfChat) return { ...nothing, commits: his.map((one) => toOwn(one)), ...told };

  const base = findBase(checkout, nothing.branch, host);
  const begun = his.filter(isBegun);
  const { takenBack, ...place } = await findTakenBack(checkout, base, begun, unsent, makers);
  const [isOwn, isThere] = [new Set(open), new Set(commits)];
  const others = commits.filter((one) => !isOwn.has(one));
  const undone = before.filter((one) => !isThere.has(one));
  const files = await findCommittedFiles(checkout, idsOf(others), idsOf(undone));
  const withFiles = others.flatMap((one) => {
    const own = files.get(one.id) ?? [];
    return own.length > 0 ? [{ ...toOwn(one), files: own }] : [];
  });
  const withState = his.map((one) => toOwn(one, takenBack.has(one)));
  return { ...place, ...told, commits: [...withState, ...withFiles] };
}
