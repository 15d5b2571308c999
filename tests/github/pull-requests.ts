/*
 * Keeps simulated pull requests in the list of the shared GitHub object, while branches and
 * commits live in a real git repository. A PullRequests object holds no pull requests itself, so
 * several objects for one repository see the same data. Expected failures are thrown as
 * GitHubError with the HTTP status to return. Merging changes the base branch in git first and the
 * record afterwards.
 */
import { mergeTrees, squashMerge } from '../../base/node/git';
import type { GitHub, Repository, User } from './github';

export interface Check {
  name: string;
  /** The check's result in GitHub's spelling, or null while the check is running. */
  conclusion: 'SUCCESS' | 'FAILURE' | null;
  isRequired: boolean;
}

export interface PullRequest {
  /** The lower-case name of the repository. */
  repository: string;
  /**
   * Counts from 1 within one repository, so two repositories can both have a number 1.
   */
  number: number;
  title: string;
  body: string;
  /**
   * A branch name without "refs/heads/", which shaOf adds. The same holds for the base.
   */
  head: string;
  base: string;
  /** The last commit of a closed pull request whose branch was deleted. */
  lastHead?: string;
  /** "closed" includes merged pull requests. */
  state: 'open' | 'closed';
  draft: boolean;
  author: User;
  comments: { id: number; body: string; author: User }[];
  /**
   * Present once the pull request is merged. It keeps the head's commit, because the branch may
   * move or disappear later.
   */
  merge?: { headSha: string; commit: string; by: User; at: string };
}

/** An error for which the simulated GitHub returns the same status code as the real one. */
export class GitHubError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

/**
 * Git reads the author and committer from these variables. They are spread after process.env, so
 * they override the identity of whoever runs the tests.
 */
const MERGER = {
  GIT_AUTHOR_NAME: 'GitHub',
  GIT_AUTHOR_EMAIL: 'noreply@github.com',
  GIT_COMMITTER_NAME: 'GitHub',
  GIT_COMMITTER_EMAIL: 'noreply@github.com',
};

/** Simulates GitHub's pull requests for a real git repository. */
export class PullRequests {
  private readonly name: string;

  constructor(
    readonly github: GitHub,
    readonly repository: Repository,
  ) {
    this.name = repository.full_name.toLowerCase();
  }

  private get place() {
    const gitFolder = this.github.pathOf(this.name);
    return { gitPath: 'git', gitFolder, env: { ...process.env, ...MERGER } };
  }

  read = (...args: string[]) => this.github.read(this.name, ...args);
  /**
   * The full reference name prevents git from resolving a tag or a commit hash instead of a
   * branch.
   */
  shaOf = (branch: string) => this.read('rev-parse', `refs/heads/${branch}`);
  /**
   * Prefers the commit recorded by the merge, then the one kept for a deleted branch, and asks git
   * only if neither exists.
   */
  headOf = async (pr: PullRequest): Promise<string> =>
    pr.merge?.headSha ?? pr.lastHead ?? this.shaOf(pr.head);

  /** Returns all pull requests, beginning with the newest one. */
  all = (): PullRequest[] =>
    this.github.pullRequests.filter(({ repository }) => repository === this.name).reverse();

  find(number: number): PullRequest {
    const found = this.all().find((pr) => pr.number === number);
    if (found) return found;
    throw new GitHubError(404, 'Not Found');
  }

  /**
   * Tries the merge without moving a branch. A result with a tree means that there were no
   * conflicts.
   */
  async isMergeable(pr: PullRequest): Promise<boolean> {
    const [into, from] = await Promise.all([this.shaOf(pr.base), this.headOf(pr)]);
    return 'tree' in (await mergeTrees(this.place, { base: into, head: from }));
  }

  async create(
    author: User,
    { head, base, title, body = '', draft = false }: Partial<PullRequest>,
  ): Promise<PullRequest> {
    if (!head || !base || !title) throw new GitHubError(422, 'Validation Failed');
    await Promise.all([this.shaOf(head), this.shaOf(base)]).catch(() => {
      throw new GitHubError(422, 'Validation Failed');
    });
    // Another pull request from the same head is allowed if it has a different base or the earlier
    // one is closed.
    const isOpen = (pr: PullRequest) => pr.state === 'open' && pr.head === head && pr.base === base;
    if (this.all().some(isOpen)) {
      throw new GitHubError(422, `A pull request already exists for ${head}.`);
    }
    // The number is one more than the repository's count: after two pull requests, the next is
    // number 3. This stays unique as long as none is removed from the list.
    const pr: PullRequest = {
      repository: this.name,
      number: this.all().length + 1,
      title,
      body,
      draft,
      head,
      base,
      author,
      state: 'open',
      comments: [],
    };
    this.github.pullRequests.push(pr);
    return pr;
  }

  comment(pr: PullRequest, author: User, body: string): PullRequest['comments'][number] {
    const all = this.github.pullRequests.flatMap(({ comments }) => comments);
    // Counts the comments of all repositories, so ids don't repeat between them. The first is
    // 1000, the next 1001.
    const comment = { id: 1000 + all.length, author, body };
    pr.comments.push(comment);
    return comment;
  }

  findComment(id: number): { pr: PullRequest; comment: PullRequest['comments'][number] } {
    for (const pr of this.all()) {
      const comment = pr.comments.find((one) => one.id === id);
      if (comment) return { pr, comment };
    }
    throw new GitHubError(404, 'Not Found');
  }

  async merge(pr: PullRequest, by: User, expectedHead?: string): Promise<string> {
    if (pr.state !== 'open') throw new GitHubError(405, 'Pull Request is not mergeable');
    const [base, head] = await Promise.all([this.shaOf(pr.base), this.shaOf(pr.head)]);
    if (expectedHead && expectedHead !== head) {
      throw new GitHubError(409, 'Head branch was modified. Review and try the merge again.');
    }
    const message = `${pr.title} (#${pr.number})`;
    const merged = await squashMerge(this.place, { base, head, message });
    if ('conflicts' in merged) throw new GitHubError(405, 'Pull Request is not mergeable');
    // Passing the old commit lets git refuse the update if the base branch has moved since it was
    // read. As the record changes afterwards, a failure here leaves the pull request open.
    await this.read('update-ref', `refs/heads/${pr.base}`, merged.commit, base);
    const merge = { headSha: head, commit: merged.commit, by, at: new Date().toISOString() };
    Object.assign(pr, { state: 'closed', merge });
    return merged.commit;
  }
}
