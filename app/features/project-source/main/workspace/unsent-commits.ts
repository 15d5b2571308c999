import { inPieces, type Pieces, partsOf } from '../../../../../base/common/in-pieces';
import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';

interface UnsentCommit {
  parents: readonly string[];
  /** His address and time, which a commit keeps when it is amended or rebased. */
  author: string;
}

/** The authors of commits by their ids, the newest first. */
export type Authors = ReadonlyMap<string, string>;

function* readInPieces(log: string): Pieces<ReadonlyMap<string, UnsentCommit>> {
  const commits = new Map<string, UnsentCommit>();
  for (const line of partsOf(log, '\n')) {
    yield;
    const [id = '', parents = '', author = ''] = line.split('\t');
    commits.set(id, { parents: parents.split(' ').filter(Boolean), author });
  }
  return commits;
}

/** What a host lacks of some commits and of all before them; git is asked once for all. */
export class UnsentCommits {
  private constructor(private readonly commits: ReadonlyMap<string, UnsentCommit>) {}

  /** Of former states git may have forgotten some. */
  static async read(checkout: string, tips: readonly string[], sent: readonly string[]) {
    const list = ['log', '--date-order', '--ignore-missing', '--format=%H%x09%P%x09%at %ae'];
    const whole = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
    const log = await runGit([...list, ...tips, ...sent], checkout, whole);
    return new UnsentCommits(await inPieces(readInPieces(log)));
  }

  get size(): number {
    return this.commits.size;
  }

  has = (id: string): boolean => this.commits.has(id);

  /** Where git can stop that looks for these alone: at the parents of all that are as new. */
  listBefore(ids: readonly string[]): string[] {
    const open = new Set(ids);
    const newer = new Set<string>();
    const parents = new Set<string>();
    for (const [id, commit] of this.commits) {
      newer.add(id);
      for (const parent of commit.parents) parents.add(parent);
      open.delete(id);
      if (open.size === 0) return [...parents].filter((parent) => !newer.has(parent));
    }
    return [];
  }

  /** The newest that the host has of a commit's history; empty for none. */
  findSent(id: string): string {
    let sent = id;
    for (let one = this.commits.get(id); one; one = this.commits.get(sent))
      sent = one.parents[0] ?? '';
    return sent;
  }

  private *reach(tips: readonly string[]): Pieces<ReadonlySet<string>> {
    const reached = new Set<string>();
    const open = [...tips];
    for (let id = open.pop(); id !== undefined; id = open.pop()) {
      yield;
      const commit = reached.has(id) ? undefined : this.commits.get(id);
      if (!commit) continue;
      reached.add(id);
      open.push(...commit.parents);
    }
    return reached;
  }

  private *listInPieces(
    tips: readonly string[],
    without: readonly string[],
    isWanted: (commit: UnsentCommit) => boolean,
  ): Pieces<Authors> {
    const reached = yield* this.reach(tips);
    const others = yield* this.reach(without);
    const found = new Map<string, string>();
    for (const [id, commit] of this.commits) {
      yield;
      if (reached.has(id) && !others.has(id) && isWanted(commit)) found.set(id, commit.author);
    }
    return found;
  }

  /** Without merges. */
  listFrom = (tips: readonly string[], without: readonly string[] = []): Promise<Authors> =>
    inPieces(this.listInPieces(tips, without, ({ parents }) => parents.length < 2));

  listMerges = (tip: string): Promise<Authors> =>
    inPieces(this.listInPieces([tip], [], ({ parents }) => parents.length > 1));
}
