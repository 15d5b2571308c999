import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  ifNothing,
  isMadeForConversation,
  parseGitSettings,
  parseWorktrees,
  projectBeside,
  runGit,
  splitList,
} from '../../../../../base/node/git';
import {
  parseGitHubRepositoryFullName,
  parseRepositoryAddress,
} from '../../../../../base/node/github-repository-name';
import { findStarterCommit } from '../starters/starter-baseline';
import { BASE_SETTINGS, readBranchBases } from './branch-base';
import { checkedOutBranch } from './branch-names';
import { findWithKnownLines, type Held, type HeldLines } from './known-lines';
import { isPublicRemote } from './public-remote';
import { findInWork, findTried, findWithOpenFiles } from './remade-commits';
import { run } from './run';
import { type Authors, UnsentCommits } from './unsent-commits';
import { readCarriedChanges } from './worktrees/carried-changes';
import {
  type CommittedFile,
  findCommittedOwnFiles,
  findFilesIn,
} from './worktrees/committed-own-files';
import { readHead } from './worktrees/take-over-state';
import { listStashed } from './worktrees/user-stashes';
import { WORKTREE_BRANCH_PREFIX } from './worktrees/worktree-names';

export interface OwnCommit {
  id: string;
  /** What it is called. */
  subject: string;
  /** Neither his branch nor the host has its change: he wants it nowhere any more. */
  isTakenBack: boolean;
  /** What it was before the chat's agent has put work of its own into it. */
  before?: string;
  /** It lies on other commits than before. */
  isRebased?: boolean;
  /** The chat no longer has it: its agent has committed the same work anew, or is about to. */
  isRemade?: boolean;
  /** The chat has it from another branch of his. */
  isElsewhere?: boolean;
  /** It is the chat's, but has these files of the user's own that came along open. */
  files?: readonly CommittedFile[];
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
}

/** Nobody reads the names of more. */
const MOST_COMMITS = 1000;
/** A project can have very many that were never sent: its newest tell nearly always enough. */
const MOST_READ = 5000;
/** The user waits for what a host says of pull requests. */
const ANSWER_MS = 4000;
const PROPOSED = ['refs/pull/*/head', 'refs/merge-requests/*/head'];
const TRUNKS = ['main', 'master', 'develop', 'trunk'];
/** The addresses of all remotes, and on which branches work began. */
const SETTINGS = `^remote\\..*\\.url$|${BASE_SETTINGS}`;
/** Into whichever of the host's newest branches others were squashed. */
const MOST_BRANCHES = 20;

const linesOf = (text: string): string[] => text.split('\n').filter(Boolean);

/** What follows the first blank may have more of them. */
function cut(line: string): [first: string, rest: string] {
  const blank = line.indexOf(' ');
  return blank < 0 ? [line, ''] : [line.slice(0, blank), line.slice(blank + 1)];
}

/** One step of a branch, or of all that was checked out in a folder. */
interface Step {
  id: string;
  /** His address and time, which a commit keeps when it is amended or rebased. */
  author: string;
  /** What git has noted of it. */
  words: string;
}

interface Beginning {
  /** The user's own. */
  branch: string;
  /** All states in which his branch was, and the one with which the chat began. */
  states: string[];
  /** Those of his branch since the chat began; none where nobody knows. */
  laterStates: string[];
  /** What was done on the chat's branch, and in its folder; the last step comes first. */
  logs: readonly (readonly Step[])[];
  /** The commit at which the chat's branch was created; empty where nobody knows. */
  begun: string;
  /** The same, or where that is gone the one at which its folder was. */
  start: string;
  /** Where the other branches are that aren't a chat's, and what he has stashed. */
  elsewhere: readonly string[];
}

const stepsOf = (logs: Beginning['logs']): string[] =>
  [...new Set(logs.flat().map(({ id }) => id))].slice(0, MOST_COMMITS);

/** Anybody can take out the same. */
const isRemoval = (held?: Held): boolean =>
  held?.lines?.every((line) => line.startsWith('-')) === true;

const asOwn = (id: string): OwnCommit => ({ id, subject: '', isTakenBack: false });

/** What git notes of a new commit, and not of one that a conflict has stopped on its way to another place. */
const IS_NEW = /^commit(?! \((?:rebase|cherry-pick)\))/;

/** Tells what was committed in a chat from the user's own that was only amended there. */
function sortCommits(logs: Beginning['logs'], his: Authors) {
  const made = new Set<string>();
  const authors = new Set<string>();
  const amended = new Map<string, string>();
  for (const log of logs) {
    let before = '';
    for (const { id, author, words } of [...log].reverse()) {
      const isAmended = before !== '' && words.startsWith('commit (amend)');
      const isMade = isAmended
        ? made.has(before)
        : IS_NEW.test(words) || (authors.has(author) && !his.has(id));
      if (isMade) {
        made.add(id);
        authors.add(author);
      } else if (isAmended) amended.set(id, amended.get(before) ?? before);
      before = id;
    }
  }
  return { made, authors, amended };
}

interface Remote {
  name: string;
  /** Null for a folder of this computer. */
  address: URL | null;
  isOnGitHub: boolean;
}

/** The commits of one checkout, as far as they tell whose they are. */
class CommitHistory {
  /** By their ids: what the user's commits were before the chat has changed them. */
  private readonly changed = new Map<string, { before: string; isRebased: boolean }>();
  /** What the chat's own work has of commits that are gone there. */
  private held: HeldLines = new Map();
  private readonly remade = new Set<string>();
  private readonly logs = new Map<string, Step[]>();
  private unsent?: UnsentCommits;

  private constructor(
    private readonly checkout: string,
    /** The remotes whose commits the host has; the branch goes to the first. */
    readonly remotes: readonly string[],
    /** Others on the same host, which can be secret. */
    private readonly neighbours: readonly Remote[],
    private readonly bases: ReturnType<typeof readBranchBases>,
  ) {}

  /**
   * All work goes to the origin, but for a branch that is pushed to where it went before. A fork's commits come
   * from the repository whose fork it is, and one host has both.
   */
  static async open(checkout: string, pushed?: string): Promise<CommitHistory> {
    const list = ['config', '--null', '--get-regexp', SETTINGS];
    const place = ['for-each-ref', '--format=%(if)%(upstream)%(then)%(push:remotename)%(end)'];
    const [settings, followed] = await Promise.all([
      run('git', list, checkout).catch(ifNothing('')),
      pushed && run('git', [...place, `refs/heads/${pushed}`], checkout),
    ]);
    const remotes = parseGitSettings(settings).flatMap(({ key, value }): Remote[] => {
      const [, name] = /^remote\.(.*)\.url$/s.exec(key) ?? [];
      if (name === undefined) return [];
      const isOnGitHub = parseGitHubRepositoryFullName(value) !== null;
      return [{ name, isOnGitHub, address: parseRepositoryAddress(value) }];
    });
    const origin = remotes.find(({ name }) => name === 'origin');
    // Whatever is no push may go to a repository that is yet to be made.
    const only = pushed && remotes.length === 1 ? remotes[0] : undefined;
    const target = remotes.find(({ name }) => name === followed) ?? origin ?? only;
    const host = target?.address?.hostname;
    const besides = remotes.filter(({ address }) => host && address?.hostname === host);
    const others = origin
      ? besides.filter(({ name }) => /^(origin|upstream)$/.test(name))
      : remotes.filter(({ isOnGitHub }) => isOnGitHub);
    const names = new Set([target, ...others].flatMap((remote) => remote?.name ?? []));
    const neighbours = besides.filter(({ name }) => !names.has(name));
    return new CommitHistory(checkout, [...names], neighbours, readBranchBases(settings));
  }

  private get hostAlone(): string[] {
    return ['--not', ...this.remotes.map((name) => `--remotes=${name}`), '--'];
  }

  git = (...args: string[]) => run('git', args, this.checkout);
  ask = (...args: string[]) => this.git(...args).catch(ifNothing(''));

  /** Of each the last step comes first; git is asked once for all that aren't known yet. */
  private async readLogs(...refs: string[]): Promise<Step[][]> {
    const open = refs.filter((ref) => !this.logs.has(ref));
    for (const ref of open) this.logs.set(ref, []);
    const list = ['log', '--walk-reflogs', '--ignore-missing'];
    const format = '--format=%gD%x09%H%x09%at %ae%x09%gs';
    const log = open.length > 0 ? await this.ask(...list, format, ...open, '--') : '';
    for (const line of linesOf(log)) {
      const [place = '', id = '', author = '', words = ''] = line.split('\t');
      this.logs.get(place.slice(0, place.lastIndexOf('@{')))?.push({ id, author, words });
    }
    return refs.map((ref) => this.logs.get(ref) ?? []);
  }

  /**
   * Where the chat's own work begins. Its branch may have become another one since, and the user's may have
   * moved: git's log of both knows how they were.
   */
  async findBeginning(current: string): Promise<Beginning> {
    const { bases } = this;
    const usual = [current, bases.of(current) ?? ''].filter(Boolean);
    const [steps = []] = await this.readLogs('HEAD', ...usual.map((name) => `refs/heads/${name}`));
    const former = steps.flatMap(
      ({ words }) => /^checkout: moving from (\S+)/.exec(words)?.[1] ?? [],
    );
    const first = [current, ...former].find((name) => bases.of(name)) ?? current;
    const chats = [first];
    let noted = bases.of(first) ?? '';
    // What began on another chat's branch goes on with that one's work.
    while (noted.startsWith(WORKTREE_BRANCH_PREFIX) && bases.of(noted) && !chats.includes(noted)) {
      chats.push(noted);
      noted = bases.of(noted) ?? '';
    }
    const ofChats = await this.readLogs(...chats.map((name) => `refs/heads/${name}`));
    const created = ofChats.at(-1)?.at(-1);
    const begun = created?.words.startsWith('branch: Created from') ? created.id : '';
    // An agent can delete the branch, and with it what git has noted. The folder's own log stays.
    const start = !noted && steps.at(-1)?.words === '' ? (steps.at(-1)?.id ?? '') : begun;
    const { branch, his } = await this.findUsersBranch(noted, start);
    const later = start ? his.slice(0, Math.max(0, his.lastIndexOf(start))) : [];
    return {
      branch,
      states: [...new Set([begun, start, ...his].filter(Boolean))].slice(0, MOST_COMMITS),
      laterStates: [...new Set(later)],
      logs: [...ofChats, steps],
      start,
      begun,
      elsewhere: [
        ...(await this.listOthers(current, first, branch, ...former)),
        ...(await listStashed(this.checkout, [current, first, ...former])),
      ],
    };
  }

  /**
   * The tips of all branches but these and those of chats, what he has on no branch in worktrees of his own, and
   * whatever else he has committed in his folder: since an agent took it over, he may have squashed it or deleted its
   * branch.
   */
  private async listOthers(...names: readonly string[]): Promise<string[]> {
    const without = [`${WORKTREE_BRANCH_PREFIX}*`, ...new Set(names.filter(Boolean))];
    const excluded = without.map((name) => `--exclude=${name}`);
    const tips = linesOf(await this.git('rev-parse', ...excluded, '--branches'));
    const [steps = []] = await this.readLogs('main-worktree/HEAD');
    const committed = steps.filter(({ words }) => words.startsWith('commit'));
    const worktrees = parseWorktrees(await this.git('worktree', 'list', '--porcelain', '-z'));
    const heads = worktrees.flatMap(({ path, branch, head }) =>
      head && !branch && !isMadeForConversation(path) ? [head] : [],
    );
    return [...tips, ...heads, ...stepsOf([committed])];
  }

  /** An agent can also merge or pick what the user has committed on another branch, or take only files from there. */
  async pickElsewhere(
    commits: readonly OwnCommit[],
    unsent: UnsentCommits,
    { elsewhere, laterStates, logs, states }: Beginning,
    head: string,
  ): Promise<OwnCommit[]> {
    const there = await unsent.listFrom(elsewhere, [...states, ...laterStates]);
    const { authors, made } = sortCommits(logs, new Map());
    const his = [...there].filter(([, author]) => !authors.has(author));
    if (his.length === 0) return [];
    const stamps = new Set(his.map(([, author]) => author));
    const had = await unsent.listFrom([head]);
    const isTaken = ({ id }: OwnCommit) =>
      !made.has(id) && (there.has(id) || stamps.has(had.get(id) ?? ''));
    const taken = commits.filter(isTaken);
    const known = new Set(taken.map(({ id }) => had.get(id)));
    const others = his.flatMap(([id, author]) => (known.has(author) ? [] : [id]));
    const work = commits.flatMap((one) => (isTaken(one) ? [] : [one.id]));
    const carried = await readCarriedChanges(this.checkout);
    // What came along open is asked about by its files, also once he has committed it.
    const isCarried = (name: string) => carried.has(name);
    const held = await findInWork(
      this.checkout,
      others.slice(0, MOST_COMMITS),
      work,
      unsent.findSent(head),
      isCarried,
    );
    const most = others.filter((id) => {
      const found = held.get(id);
      return found?.isMost && !found.isFew && !isRemoval(found);
    });
    const tried = await findTried(this.checkout, most, [...made].filter(unsent.has), held, '%at');
    const remade = most.filter((id) => !tried.has(id));
    for (const id of remade) this.remade.add(id);
    this.held = new Map([...this.held, ...held]);
    return [...taken, ...remade.map(asOwn)].map((one) => ({ ...one, isElsewhere: true }));
  }

  /** With all its states. He may have renamed it since: then it is what his folder is on, if that was there. */
  private async findUsersBranch(noted: string, start: string) {
    const read = async (name: string) => {
      const [log = []] = name ? await this.readLogs(`refs/heads/${name}`) : [];
      return log.map(({ id }) => id);
    };
    const his = await read(noted);
    if (his.length > 0) return { branch: noted, his };
    const current = (await checkedOutBranch(projectBeside(this.checkout))) ?? '';
    const others = await read(current);
    return others.includes(start) ? { branch: current, his: others } : { branch: noted, his };
  }

  /**
   * The user's that the chat has made anew, with the same change, and what they were made of, as a rebase does.
   * Whoever commits the same change himself is another author.
   */
  private async listCopies(begun: string): Promise<string[]> {
    const range = ['--cherry-mark', '--no-merges', `${begun}...HEAD`, ...this.hostAlone];
    const listing = linesOf(await this.git('log', '--format=%m%H %at %ae', ...range));
    const same = listing.filter((line) => line.startsWith('=')).map((line) => cut(line.slice(1)));
    const byAuthor = new Map<string, string[]>();
    for (const [id, author] of same) byAuthor.set(author, [...(byAuthor.get(author) ?? []), id]);
    return [...byAuthor.values()].filter((ids) => ids.length > 1).flat();
  }

  /** What the host lacks of all that was ever in the chat or in the user's branch. */
  async readUnsent(here: readonly string[], beginning?: Beginning): Promise<UnsentCommits> {
    const { states = [], laterStates = [], logs = [], elsewhere = [] } = beginning ?? {};
    const tips = new Set([...here, ...stepsOf(logs), ...states, ...laterStates, ...elsewhere]);
    const read = (...limit: string[]) =>
      UnsentCommits.read(this.checkout, [...limit, ...tips], this.hostAlone);
    this.unsent = await read(`--max-count=${MOST_READ}`);
    const isWhole = this.unsent.size < MOST_READ;
    // Newer ones that are elsewhere can have left no room for these.
    if (!isWhole && (await this.unsent.listFrom(here)).size < MOST_COMMITS) {
      this.unsent = await read();
    }
    return this.unsent;
  }

  /** What the host has got since a commit, but for other chats' work: his yes there was for that alone. */
  private async listSentSince(commit = ''): Promise<string[]> {
    const there = this.remotes.flatMap((name) => [
      `--exclude=${name}/${WORKTREE_BRANCH_PREFIX}*`,
      `--remotes=${name}`,
    ]);
    const since = commit ? [`^${commit}`] : [];
    const list = ['rev-list', `--max-count=${MOST_COMMITS}`, '--ignore-missing'];
    return linesOf(await this.git(...list, ...there, ...since, '--'));
  }

  /** Tells which files are in that. */
  async findSentSince(commit?: string): ReturnType<typeof findFilesIn> {
    try {
      return await findFilesIn(this.checkout, await this.listSentSince(commit));
    } catch {
      // What the host has can be too much to be listed: then he is asked.
      return () => false;
    }
  }

  /** With what they are called. */
  async describe(commits: readonly OwnCommit[]): Promise<OwnCommit[]> {
    const list = ['log', '--format=%H %s', '-z', '--no-walk'];
    const subjects = splitList(await this.git(...list, ...commits.map(({ id }) => id), '--'));
    const byId = new Map(subjects.map(cut));
    return commits.map((commit) => ({ ...commit, subject: byId.get(commit.id) ?? '' }));
  }

  /** Of a chat's commits those that are the user's, also where the chat has changed them. */
  async pickOwn(
    commits: readonly OwnCommit[],
    unsent: UnsentCommits,
    { states, laterStates, logs, start, begun }: Beginning,
    here: readonly string[],
  ): Promise<OwnCommit[]> {
    const [head = '', ...trunk] = here;
    const his = await unsent.listFrom([...states, ...trunk]);
    if (his.size === 0) return [];
    const sorted = sortCommits(logs, his);
    const { made, amended } = sorted;
    const steps = stepsOf(logs);
    const had = await unsent.listFrom([head, ...steps]);
    const left = await unsent.listFrom(steps, here);
    // An agent can also fetch what he has committed since.
    const since = await unsent.listFrom(laterStates, [start]);
    const isRebased = (await unsent.listFrom([begun], [head])).size > 0;
    const copies = new Set(isRebased ? await this.listCopies(begun) : []);
    const ofChat = [...had.keys()]
      .filter((id) => made.has(id) || !his.has(id))
      .slice(0, MOST_COMMITS);
    const listed = new Set(commits.map(({ id }) => id));
    const fetched = [...since.keys()].filter((id) => listed.has(id) && !made.has(id));
    for (const id of await findTried(this.checkout, fetched, ofChat)) made.add(id);
    const isHis = ({ id }: OwnCommit) => copies.has(id) || (his.has(id) && !made.has(id));
    const open = commits.filter((one) => amended.has(one.id) || !(made.has(one.id) || isHis(one)));
    const gone = [...left.keys()].filter((id) => his.has(id));
    this.noteChanged(open, had, gone, sorted);
    const formers = [...this.changed.values()].map(({ before }) => before);
    const later = new Set([...since.keys()].filter((id) => !had.has(id) && !listed.has(id)));
    const known = new Set([...made, ...copies, ...formers]);
    const missing = [...later, ...gone].filter((id) => !known.has(id)).slice(0, MOST_COMMITS);
    // What he has merged of the chat's is in his states as well.
    const work = commits.flatMap((one) =>
      isHis(one) && !this.changed.has(one.id) ? [] : [one.id],
    );
    const sent = unsent.findSent(head);
    this.held = await findInWork(this.checkout, [...missing, ...formers], work, sent);
    for (const [id, { before }] of this.changed)
      if (!this.held.has(before)) this.changed.delete(id);
    const own = commits.filter((one) => this.changed.has(one.id) || isHis(one));

    const remade = missing.filter((id) => this.held.get(id)?.isMost);
    const tried = await findTried(
      this.checkout,
      remade.filter((id) => since.has(id)),
      ofChat,
      this.held,
    );
    const fromBranch = remade.filter((id) => later.has(id));
    const withOpenFiles = await findWithOpenFiles(this.checkout, fromBranch);
    for (const id of remade) {
      const isOfBoth = withOpenFiles.has(id) || (later.has(id) && isRemoval(this.held.get(id)));
      if (!isOfBoth && !tried.has(id)) this.remade.add(id);
    }
    if (this.remade.size === 0) return own;
    return [...own, ...[...this.remade].map(asOwn)];
  }

  /** A rebase can change a commit as well, as by a fixup or a conflict: its author tells which one it was. */
  private noteChanged(
    open: readonly OwnCommit[],
    had: Authors,
    gone: readonly string[],
    { authors, amended }: ReturnType<typeof sortCommits>,
  ): void {
    const former = new Map<string, string>();
    const note = (id: string, before: string) => {
      const author = had.get(id);
      if (author && !authors.has(author)) former.set(author, before);
    };
    // The newest counts.
    for (const id of [...gone].reverse()) note(id, id);
    const isGone = new Set(gone);
    for (const [id, before] of amended) if (isGone.has(before)) note(id, before);
    for (const { id } of open) {
      const last = amended.get(id) ?? '';
      const before = isGone.has(last) ? last : (former.get(had.get(id) ?? '') ?? last);
      if (before) this.changed.set(id, { before, isRebased: before !== last });
    }
  }

  /**
   * Those of the commits whose change is in none of these branches, by whatever id, nor squashed there or in
   * others.
   */
  async withoutSame(
    commits: readonly OwnCommit[],
    there: readonly string[],
    others: readonly string[] = [],
  ): Promise<OwnCommit[]> {
    if (commits.length === 0 || there.length + others.length === 0) return [...commits];
    const ids = commits.flatMap((commit) => [commit.id, this.formerId(commit)]);
    const older = this.unsent?.listBefore(ids).map((id) => `^${id}`) ?? [];
    const listMissing = async (tip: string) => {
      const range = ['--cherry-pick', '--right-only', '--no-merges', `${tip}...HEAD`, ...older];
      return new Set(linesOf(await this.git('rev-list', ...range, '--')));
    };
    const missing = await Promise.all(there.map(listMissing));
    const isGone = ({ id }: OwnCommit) => this.changed.has(id) || this.remade.has(id);
    const former = commits.filter(isGone).map(this.formerId);
    const unreached = new Set(
      former.length > 0
        ? linesOf(await this.git('rev-list', ...former, ...older, '--not', ...there, '--'))
        : [],
    );
    const open = commits.filter((commit) =>
      isGone(commit)
        ? unreached.has(this.formerId(commit))
        : missing.every((ids) => ids.has(commit.id)),
    );
    // Whatever can't be compared is asked about.
    const known = await findWithKnownLines(
      this.checkout,
      open.map(this.formerId),
      [...there, ...others],
      this.held,
    ).catch(() => new Set());
    return open.filter((commit) => !known.has(this.formerId(commit)));
  }

  /** A host keeps what was in pull requests, also once it has squashed them and their branches are gone. */
  async withoutProposed(commits: readonly OwnCommit[]): Promise<OwnCommit[]> {
    const limits = { timeoutMs: ANSWER_MS, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
    const list = (remote: string) =>
      runGit(['ls-remote', remote, ...PROPOSED], this.checkout, limits).catch(() => '');
    const heads = (await Promise.all(this.remotes.map(list))).flatMap(linesOf);
    const proposed = heads
      .flatMap((line) => line.split('\t', 1))
      .filter((id) => this.unsent?.has(id));
    if (proposed.length === 0) return [...commits];
    const sent = new Set(linesOf(await this.git('rev-list', ...proposed, ...this.hostAlone)));
    return commits.filter((commit) => !sent.has(this.formerId(commit)));
  }

  /** What everybody can read on the same host is no secret there, such as the work of a fork's original. */
  async withoutPublic(commits: readonly OwnCommit[]): Promise<OwnCommit[]> {
    let rest = [...commits];
    for (const { name, address } of this.neighbours) {
      if (rest.length === 0) break;
      const there = [`--remotes=${name}`, ...this.remotes.map((remote) => `--remotes=${remote}`)];
      const list = ['rev-list', ...rest.map(this.formerId), '--not', ...there, '--'];
      const missing = new Set(linesOf(await this.git(...list)));
      const others = rest.filter((commit) => missing.has(this.formerId(commit)));
      if (others.length < rest.length && address && (await isPublicRemote(address))) rest = others;
    }
    return rest;
  }

  private formerId = ({ id }: OwnCommit) => this.changed.get(id)?.before ?? id;

  /** Tells which of the commits the chat has changed. */
  withFormer = (commit: OwnCommit): OwnCommit => ({
    ...commit,
    ...this.changed.get(commit.id),
    ...(this.remade.has(commit.id) && { isRemade: true }),
  });

  /** At which commits those of these refs are that there are. */
  async listTips(...refs: string[]): Promise<string[]> {
    if (refs.length === 0) return [];
    return [...new Set(linesOf(await this.git('for-each-ref', '--format=%(objectname)', ...refs)))];
  }
}

/** Of a chat's own commits those that have files of the user's. */
async function pickWithFiles(
  checkout: string,
  commits: readonly OwnCommit[],
): Promise<OwnCommit[]> {
  const found = await findCommittedOwnFiles(
    checkout,
    commits.map(({ id }) => id),
  );
  return commits.flatMap((commit) => {
    const files = found.get(commit.id);
    return files ? [{ ...commit, files }] : [];
  });
}

/** With those files alone that the host has never had. */
async function withoutSentFiles(
  commits: readonly OwnCommit[],
  findSent: () => ReturnType<typeof findFilesIn>,
): Promise<OwnCommit[]> {
  if (!commits.some(({ files }) => files)) return [...commits];
  const isSent = await findSent();
  return commits.flatMap((commit) => {
    const files = commit.files?.filter((file) => !isSent(file));
    return files?.length === 0 ? [] : [{ ...commit, ...(files && { files }) }];
  });
}

/** Tells which of the user's files that lie open in a checkout the host has all the same. */
export const findSentFiles = async (checkout: string): ReturnType<typeof findFilesIn> =>
  (await CommitHistory.open(checkout)).findSentSince('HEAD');

/**
 * The user's own commits that would go to the origin with a checkout's branch, or to where a push takes it, and
 * that nobody has sent there yet. In his own folder they all are his; with a chat's branch goes all on which it
 * began.
 */
export async function findOwnCommits(checkout: string, isPush = false): Promise<OwnCommits> {
  const { branch: checkedOut, commit: head } = await readHead(checkout);
  const current = checkedOut ?? '';
  if (!head) return { branch: current, commits: [] };
  const history = await CommitHistory.open(checkout, isPush ? current : undefined);
  const isOfChat = isMadeForConversation(checkout);
  const onHost = (name = '') => history.remotes.map((remote) => `refs/remotes/${remote}/${name}`);
  const [known, beginning] = await Promise.all([
    history.listTips(...onHost()),
    isOfChat ? history.findBeginning(current) : undefined,
  ]);
  const isKnown = known.length > 0;
  // An empty repository gets the trunk first.
  const [trunk] = isKnown ? [] : await history.listTips('refs/heads/main', 'refs/heads/master');
  const here = [head, ...(trunk ? [trunk] : [])];
  const unsent = await history.readUnsent(here, beginning);
  const listed = [...(await unsent.listFrom(here)).keys()].slice(0, MOST_COMMITS);
  let commits = listed.map(asOwn);
  let merges: OwnCommit[] = [];
  let branch = current;
  let begun: string | undefined;
  if (beginning) {
    branch = beginning.branch;
    [begun] = beginning.states;
    const own = await history.pickOwn(commits, unsent, beginning, here);
    const isOwn = new Set(own.map(({ id }) => id));
    const rest = commits.filter(({ id }) => !isOwn.has(id));
    for (const one of await history.pickElsewhere(rest, unsent, beginning, head)) {
      own.push(one);
      isOwn.add(one.id);
    }
    const others = commits.filter(({ id }) => !isOwn.has(id));
    const isMerge = await unsent.listMerges(head);
    const unsentMerges = [...isMerge.keys()].slice(0, MOST_COMMITS).map(asOwn);
    const withFiles = await pickWithFiles(checkout, [...others, ...unsentMerges]);
    commits = [...own, ...withFiles.filter(({ id }) => !isMerge.has(id))];
    merges = withFiles.filter(({ id }) => isMerge.has(id));
  }
  if (commits.length > 0 && !isKnown) {
    const starter = await findStarterCommit(checkout);
    commits = commits.filter(({ id }) => id !== starter);
  }
  const nothing = { branch, commits: [] };
  if (commits.length + merges.length === 0) return nothing;

  const names = ['HEAD', ...new Set([branch, current, ...TRUNKS].filter(Boolean))];
  if (isKnown && commits.length > 0) {
    const newest = ['--sort=-committerdate', `--count=${MOST_BRANCHES}`, ...onHost()];
    const [there, others] = await Promise.all([
      history.listTips(...names.flatMap(onHost)),
      history.listTips(...newest),
    ]);
    commits = await history.withoutSame(commits, there, others);
  }
  commits = await history.withoutPublic(commits);
  if (isKnown && commits.length > 0) commits = await history.withoutProposed(commits);
  commits.push(...merges);
  if (isKnown) {
    commits = await withoutSentFiles(commits, () => history.findSentSince(begun));
  }
  if (commits.length === 0) return nothing;
  const [own] = isOfChat && branch ? await history.listTips(`refs/heads/${branch}`) : [];
  const his = commits.filter(({ files, isElsewhere }) => !files && !isElsewhere);
  const missing = own && his.length > 0 ? await history.withoutSame(his, [own]) : [];
  // He may have moved them to another branch, or work on none: what lies in his folder isn't taken back.
  const inFolder = missing.length > 0 ? await readHead(projectBeside(checkout)) : null;
  const takenBack = inFolder?.commit
    ? await history.withoutSame(missing, [inFolder.commit])
    : missing;
  const lost = new Set(takenBack.map(({ id }) => id));
  if (lost.size < missing.length && lost.size === 0) branch = inFolder?.branch ?? '';
  // Of one that he has amended, or stashed, there are several.
  const named = (await history.describe(commits)).filter(
    ({ isElsewhere, subject }, place, all) =>
      !isElsewhere || all.findIndex((other) => other.subject === subject) === place,
  );
  return {
    branch,
    commits: named.map((one) => history.withFormer({ ...one, isTakenBack: lost.has(one.id) })),
    isHostEmpty: !isKnown,
    otherRemote: history.remotes[0] === 'origin' ? undefined : history.remotes[0],
  };
}
