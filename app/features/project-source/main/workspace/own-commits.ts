import {
  ifNothing,
  isMadeForConversation,
  parseGitSettings,
  splitList,
} from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { findStarterCommit } from '../starters/starter-baseline';
import { BASE_SETTINGS, readBranchBases } from './branch-base';
import { checkedOutBranch } from './branch-names';
import { findWithKnownLines } from './known-lines';
import { run } from './run';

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
}

export interface OwnCommits {
  /** The user's branch on which the work began, or his own that is checked out; empty where nobody knows. */
  branch: string;
  /** The newest first. */
  commits: OwnCommit[];
  /** Nothing of the project was ever sent. */
  isHostEmpty?: boolean;
}

/** Nobody reads the names of more. */
const MOST_COMMITS = 1000;
const TRUNKS = ['main', 'master', 'develop', 'trunk'];
const REMOTE_ADDRESSES = '^remote\\..*\\.url$';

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
  /** What was done on the chat's branch, and in its folder; the last step comes first. */
  logs: readonly (readonly Step[])[];
  /** His that the chat has made anew, with the same change. */
  copies: ReadonlySet<string>;
}

/** The authors of commits by their ids, the newest first. */
type Authors = ReadonlyMap<string, string>;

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

/** The commits of one checkout, as far as they tell whose they are. */
class CommitHistory {
  /** By their ids: what the user's commits were before the chat has changed them. */
  private readonly changed = new Map<string, { before: string; isRebased: boolean }>();

  private constructor(
    private readonly checkout: string,
    /** The remotes whose commits the host has. */
    readonly remotes: readonly string[],
  ) {}

  /** A fork's commits come from the repository whose fork it is, and GitHub has both. */
  static async open(checkout: string): Promise<CommitHistory> {
    const list = ['config', '--null', '--get-regexp', REMOTE_ADDRESSES];
    const settings = parseGitSettings(await run('git', list, checkout).catch(ifNothing('')));
    const remotes = settings.map(({ key, value }) => ({
      name: key.slice('remote.'.length, -'.url'.length),
      isOnGitHub: parseGitHubRepositoryFullName(value) !== null,
    }));
    const origin = remotes.find(({ name }) => name === 'origin');
    const others = remotes.filter(
      ({ name, isOnGitHub }) =>
        isOnGitHub && (!origin || (origin.isOnGitHub && name === 'upstream')),
    );
    const names = [origin, ...others].flatMap((remote) => remote?.name ?? []);
    return new CommitHistory(checkout, names);
  }

  private get hostAlone(): string[] {
    return ['--not', ...this.remotes.map((name) => `--remotes=${name}`), '--'];
  }

  git = (...args: string[]) => run('git', args, this.checkout);
  ask = (...args: string[]) => this.git(...args).catch(ifNothing(''));

  /** The last step comes first. */
  private async readLog(ref: string): Promise<Step[]> {
    const log = await this.ask('log', '--walk-reflogs', '--format=%H%x09%at %ae%x09%gs', ref, '--');
    return linesOf(log).map((line) => {
      const [id = '', author = '', words = ''] = line.split('\t');
      return { id, author, words };
    });
  }

  /**
   * Where the chat's own work begins. Its branch may have become another one since, and the user's may have
   * moved: git's log of both knows how they were.
   */
  async findBeginning(current: string): Promise<Beginning> {
    const bases = readBranchBases(
      await this.ask('config', '--null', '--get-regexp', BASE_SETTINGS),
    );
    const steps = await this.readLog('HEAD');
    const former = steps.flatMap(
      ({ words }) => /^checkout: moving from (\S+)/.exec(words)?.[1] ?? [],
    );
    const first = [current, ...former].find((name) => bases.of(name)) ?? current;
    const branch = bases.of(first) ?? '';
    const [ofChat, ofUser] = await Promise.all(
      [first, branch].map((name) => (name ? this.readLog(`refs/heads/${name}`) : [])),
    );
    const created = ofChat?.at(-1);
    const begun = created?.words.startsWith('branch: Created from') ? created.id : '';
    const states = [begun, ...(ofUser ?? []).map(({ id }) => id)].filter(Boolean);
    return {
      branch,
      states: [...new Set(states)].slice(0, MOST_COMMITS),
      logs: [ofChat ?? [], steps],
      copies: new Set(begun ? await this.listCopies(begun) : []),
    };
  }

  /** A rebase makes commits anew. */
  private async listCopies(begun: string): Promise<string[]> {
    const range = ['--cherry-mark', '--right-only', '--no-merges', `${begun}...HEAD`];
    const marked = linesOf(await this.git('rev-list', ...range, ...this.hostAlone));
    return marked.flatMap((line) => (line.startsWith('=') ? [line.slice(1)] : []));
  }

  /** Those that the host lacks, the newest first. */
  async listUnsent(...tips: string[]): Promise<OwnCommit[]> {
    const list = ['log', '--no-merges', '--topo-order', '--format=%H %s', '-z'];
    const range = [`--max-count=${MOST_COMMITS}`, ...tips, ...this.hostAlone];
    return splitList(await this.git(...list, ...range)).map((line) => {
      const [id, subject] = cut(line);
      return { id, subject, isTakenBack: false };
    });
  }

  /** Of the commits that the host lacks, those that were in any of these states. */
  private async listFrom(states: readonly string[]): Promise<Authors> {
    if (states.length === 0) return new Map();
    const range = ['--no-merges', '--ignore-missing', ...states, ...this.hostAlone];
    return new Map(linesOf(await this.git('log', '--format=%H %at %ae', ...range)).map(cut));
  }

  /** Of a chat's commits those that are the user's, also where the chat has changed them. */
  async pickOwn(
    commits: readonly OwnCommit[],
    { states, logs, copies }: Beginning,
    trunk = '',
  ): Promise<OwnCommit[]> {
    const his = await this.listFrom([...states, trunk].filter(Boolean));
    const sorted = sortCommits(logs, his);
    const { made, amended } = sorted;
    const isHis = ({ id }: OwnCommit) => copies.has(id) || (his.has(id) && !made.has(id));
    const open = commits.filter((one) => amended.has(one.id) || !(made.has(one.id) || isHis(one)));
    if (open.length > 0) {
      const steps = [...new Set(logs.flat().map(({ id }) => id))].slice(0, MOST_COMMITS);
      const had = await this.listFrom(['HEAD', ...steps]);
      const here = new Set(commits.map(({ id }) => id));
      const gone = [...had.keys()].filter((id) => his.has(id) && !here.has(id));
      this.noteChanged(open, had, gone, sorted);
    }
    return commits.filter((one) => this.changed.has(one.id) || isHis(one));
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

  /** Those of the commits whose change is not there, by whatever id. */
  async withoutSame(commits: readonly OwnCommit[], there: string): Promise<OwnCommit[]> {
    const range = ['--cherry-pick', '--right-only', '--no-merges', `${there}...HEAD`];
    const missing = new Set(linesOf(await this.git('rev-list', ...range)));
    const former = commits.flatMap(({ id }) => this.changed.get(id)?.before ?? []);
    const unreached = new Set(
      former.length > 0 ? linesOf(await this.git('rev-list', ...former, '--not', there, '--')) : [],
    );
    const open = commits.filter(({ id }) => {
      const before = this.changed.get(id)?.before;
      return before ? unreached.has(before) : missing.has(id);
    });
    const idOf = ({ id }: OwnCommit) => this.changed.get(id)?.before ?? id;
    // Whatever can't be compared is asked about.
    const known = await findWithKnownLines(this.checkout, open.map(idOf), there).catch(
      () => new Set(),
    );
    return open.filter((commit) => !known.has(idOf(commit)));
  }

  /** Tells which of the commits the chat has changed. */
  withFormer = (commit: OwnCommit): OwnCommit => ({ ...commit, ...this.changed.get(commit.id) });

  /** At which commits those of these refs are that there are. */
  async listTips(...refs: string[]): Promise<string[]> {
    if (refs.length === 0) return [];
    return [...new Set(linesOf(await this.git('for-each-ref', '--format=%(objectname)', ...refs)))];
  }
}

/**
 * The user's own commits that would go to the origin with a checkout's branch, and that nobody has sent there
 * yet. In his own folder they all are his; with a chat's branch goes all on which it began.
 */
export async function findOwnCommits(checkout: string): Promise<OwnCommits> {
  const history = await CommitHistory.open(checkout);
  const current = (await checkedOutBranch(checkout)) ?? '';
  const isOfChat = isMadeForConversation(checkout);
  if (!(await history.ask('rev-parse', '--verify', '--quiet', 'HEAD'))) {
    return { branch: current, commits: [] };
  }
  const onHost = (name = '') => history.remotes.map((remote) => `refs/remotes/${remote}/${name}`);
  const isKnown = (await history.listTips(...onHost())).length > 0;
  // An empty repository gets the trunk first.
  const [trunk] = isKnown ? [] : await history.listTips('refs/heads/main', 'refs/heads/master');
  let commits = await history.listUnsent('HEAD', ...(trunk ? [trunk] : []));
  let branch = current;
  if (isOfChat && commits.length > 0) {
    const beginning = await history.findBeginning(current);
    branch = beginning.branch;
    commits = await history.pickOwn(commits, beginning, trunk);
  }
  if (commits.length > 0 && !isKnown) {
    const starter = await findStarterCommit(checkout);
    commits = commits.filter(({ id }) => id !== starter);
  }
  const nothing = { branch, commits: [] };
  if (commits.length === 0) return nothing;

  const names = ['HEAD', ...new Set([branch, ...TRUNKS].filter(Boolean))];
  for (const tip of isKnown ? await history.listTips(...names.flatMap(onHost)) : []) {
    if (commits.length > 0) commits = await history.withoutSame(commits, tip);
  }
  if (commits.length === 0) return nothing;
  const [own] = isOfChat && branch ? await history.listTips(`refs/heads/${branch}`) : [];
  const lost = new Set(own ? (await history.withoutSame(commits, own)).map(({ id }) => id) : []);
  return {
    branch,
    commits: commits.map((one) => history.withFormer({ ...one, isTakenBack: lost.has(one.id) })),
    isHostEmpty: !isKnown,
  };
}
