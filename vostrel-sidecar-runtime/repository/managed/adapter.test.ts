/*
 * Tests the managed adapter and its command line against a simulated host that keeps one pull
 * request and its comments in memory. Each request is recorded in `sent`, goes through the faults
 * set for its action, and then reads or changes the host's state. Faults before and after the
 * effect distinguish a request that never arrived from a response that got lost, which look the
 * same to the adapter. The tests therefore check not only results and error codes, but often also
 * which requests were sent.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { RepositoryFailure } from '../repository-failure';
import type { ManagedPullRequestAction } from './actions';
import { ForgeRepositoryAdapter } from './adapter';
import { runManaged } from './command-line';

/**
 * The first part repeats the first two digits after "proj_". A name in which they differ is
 * refused in a test below.
 */
const REPOSITORY = '01/proj_0123456789ab';
/**
 * Four different IDs with the length of a SHA-1 hash, so that a mix-up between them makes a test
 * fail. The cast is needed because `map` returns an array type of unknown length.
 */
const [HEAD, MOVED, BASE, MERGE] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(40)) as [
  string,
  string,
  string,
  string,
];

/**
 * Loosely typed so that tests can also set values that a correct host wouldn't send.
 */
type Fields = Record<string, unknown>;

/** Simulates Vostrel Git with one pull request. Each action can be made to fail. */
class Host {
  /**
   * The names of the requested actions in order. A request is recorded before its faults apply, so
   * it is included even if it fails.
   */
  sent: string[] = [];
  /**
   * Null until a test calls `open` or the adapter creates a pull request.
   */
  pr: Fields | null = null;
  comments: Fields[] = [];
  /**
   * The faults to simulate for each action. `meanwhile` is called before the action takes effect. If `before` is set,
   * it is thrown next, and the action has no effect. If `after` is set, it is thrown after the action has taken effect.
   */
  faults: Partial<Record<string, { before?: Error; after?: Error; meanwhile?: () => void }>> = {};
  /**
   * Fields that override the host's answer to "merge.policy". `proof` does the same for
   * "merge.result".
   */
  policy: Fields = {};
  proof: Fields = {};

  /**
   * Replaces the current pull request with an open one. In `change`, `head` and `base` are branch
   * names, and the other fields override the defaults. The commits stay `HEAD` and `BASE` whatever
   * the branches are called.
   */
  open(change: Fields = {}): Fields {
    const side = (ref: unknown, sha: string) => ({ ref, sha, repo: { full_name: REPOSITORY } });
    const { head = 'shop', base = 'main', ...more } = change;
    this.pr = {
      number: 7,
      html_url: 'https://elsewhere/7',
      title: 'A shop',
      body: null,
      state: 'open',
      mergeable: true,
      merge_commit_sha: null,
      head: side(head, HEAD),
      base: side(base, BASE),
      ...more,
    };
    // Returns the stored object itself, so changing it changes the host's state.
    return this.pr;
  }

  readonly adapter = new ForgeRepositoryAdapter({
    repository: REPOSITORY,
    // Differs from `html_url` above, so the expected URL in the tests shows that the adapter uses
    // this function and not the host's field.
    prUrl: (number) => `https://ours/${number}`,
    call: async (action) => {
      this.sent.push(action.action);
      const { before, after, meanwhile } = this.faults[action.action] ?? {};
      // Runs before the error is thrown, so a test can have the head move and the request refused
      // at the same time.
      meanwhile?.();
      if (before) throw before;
      // The action takes effect before `after` is thrown, which simulates a lost response.
      const answer = this.act(action);
      if (after) throw after;
      // A copy keeps earlier answers unchanged when the state changes later, as with answers sent
      // over a network.
      return structuredClone(answer);
    },
  });

  private act(action: ManagedPullRequestAction): unknown {
    const found = this.pr ? [this.pr] : [];
    // The tests expect "Ada" as a comment's author, so the full name must take precedence over the
    // login.
    const author = { login: 'vostrel-user-0123456789abcdef01234567', full_name: 'Ada' };
    switch (action.action) {
      case 'find':
        // Filters by state alone, so a closed or merged pull request is no longer found.
        return found.filter(({ state }) => state === action.state);
      case 'list':
        return { items: found, truncated: false, next_page: null };
      case 'create':
        return this.open({ head: action.head, base: action.base, title: action.title });
      case 'edit': {
        const { action: _, number, title, ...change } = action;
        // Removes spaces around the title, so the saved title can differ from the requested one.
        // The action and number are left out, since they aren't fields to change.
        return Object.assign(this.pr ?? {}, change, title && { title: title.trim() });
      }
      case 'comments.create':
        // IDs count up from 1, so the tests know them in advance.
        this.comments.push({ id: this.comments.length + 1, body: action.body, user: author });
        return this.comments.at(-1);
      case 'comments.get':
        return this.comments.find(({ id }) => id === action.comment_id);
      case 'comments.list':
        return { items: this.comments, truncated: false, next_page: null };
      case 'files.list':
        return { items: [], truncated: false, next_page: null };
      case 'merge':
        // A merged pull request is closed and has `merged` set as well.
        return Object.assign(this.pr ?? {}, { state: 'closed', merged: true }, this.mergeCommit);
      case 'merge.policy': {
        const rights = { policy_verified: true, squash_allowed: true, can_merge: true };
        const heads = { head_sha: HEAD, base: 'main', base_sha: BASE };
        // The overrides come last so that a test can change a single field and leave the rest
        // valid.
        return { ...rights, ...heads, expected_actor: 'ada', ...this.policy };
      }
      case 'merge.result': {
        const actors = { merged_by: 'ada', expected_actor: 'ada' };
        // A single parent that equals `BASE` is what a squash merge onto an unchanged base branch
        // looks like.
        return { head_sha: HEAD, ...this.mergeCommit, ...actors, parents: [BASE], ...this.proof };
      }
      // Answers "get" with the pull request. "comments.upsert" ends up here too and changes no
      // comment.
      default:
        return this.pr;
    }
  }

  /**
   * Shared by "merge" and "merge.result" so that both report the same commit. It is initialized
   * after `adapter`, but is read only once a request arrives.
   */
  private readonly mergeCommit = { merge_commit_sha: MERGE };
}

/**
 * An ordinary error without a code, which leaves open whether the request took effect.
 */
const lost = new Error('socket hang up');
/**
 * In contrast to `lost`, this states that the operation was not started.
 */
const refused = new RepositoryFailure('MERGE_BLOCKED', 'Refused.', { outcome: 'not_started' });
/**
 * Turns success and failure alike into a string, so a test can compare the outcome directly.
 * Errors without a code yield their message.
 */
const codeOf = (operation: Promise<unknown>) =>
  operation.then(
    () => 'done',
    (error) => error.code ?? error.message,
  );

let host: Host;
// A new host for each test keeps requests, faults and comments from carrying over.
beforeEach(() => {
  host = new Host();
});

it('ForgeRepositoryAdapter refuses a repository name that does not belong to a project', () => {
  // The constructor is expected to throw, so `call` only has to satisfy the type.
  const session = { prUrl: String, call: async () => null };
  for (const repository of ['01/proj_9923456789ab', 'AB/proj_AB23456789ab', 'a/b']) {
    expect(() => new ForgeRepositoryAdapter({ ...session, repository })).toThrow('is invalid');
  }
});

describe('createPullRequest', () => {
  const create = () =>
    host.adapter.createPullRequest({ head: 'shop', base: 'main', title: 'A shop', body: '' });

  it('creates a pull request only once, even if it is called again', async () => {
    expect((await create()).data).toEqual({
      pr_number: 7,
      url: 'https://ours/7',
      head: 'shop',
      base: 'main',
      head_sha: HEAD,
      disposition: 'created',
    });
    // The second call finds the open pull request through "find" and therefore sends no second
    // "create".
    expect((await create()).data.disposition).toBe('reused');
    expect(host.sent.filter((action) => action === 'create')).toHaveLength(1);
  });

  it('finds the new pull request if the response was lost', async () => {
    host.faults.create = { after: lost };
    expect((await create()).data).toMatchObject({ pr_number: 7, disposition: 'reused' });
    // The second "find" replaces the lost answer. Without an answer there is no number to read, so
    // no "get" is sent.
    expect(host.sent).toEqual(['find', 'create', 'find']);
  });

  it('throws an error if the request was lost or refused, unless the pull request exists anyway', async () => {
    // The request has no effect here, so the search afterwards finds nothing and the outcome stays
    // unknown.
    host.faults.create = { before: lost };
    expect(await codeOf(create())).toBe('OUTCOME_UNKNOWN');
    host.faults.create = { before: refused };
    expect(await codeOf(create())).toBe('MERGE_BLOCKED');
    // Simulates that the pull request was created, but can't be read afterwards.
    host.faults = { get: { before: refused }, find: {} };
    expect((await create()).data.disposition).toBe('reused');
  });

  it('refuses drafts and patches, which Vostrel Git does not support, without sending a request', async () => {
    // `sent` is the host's own array, so it would also show requests made after this line.
    const { adapter, sent } = host;
    const draft = { head: 'a', base: 'b', title: 'c', body: '', draft: true };
    expect(await codeOf(adapter.createPullRequest(draft))).toBe('NOT_SUPPORTED');
    expect(await codeOf(adapter.setPullRequestDraft({ pr_number: 1, draft: true }))).toBe(
      'NOT_SUPPORTED',
    );
    const patch = { pr_number: 7, format: 'patch' as const };
    expect(await codeOf(adapter.getPullRequestChanges(patch))).toBe('NOT_SUPPORTED');
    expect(sent).toEqual([]);
  });
});

describe('mergePullRequest', () => {
  const merge = () => host.adapter.mergePullRequest({ pr_number: 7, expected_head: HEAD });
  beforeEach(() => {
    host.open();
  });

  it('merges only once, even if the response is lost', async () => {
    host.faults.merge = { after: lost };
    expect((await merge()).data).toMatchObject({ state: 'merged', merge_commit_sha: MERGE });
    // The first call did merge the pull request, so the second one stops before it sends a merge
    // request.
    expect(await codeOf(merge())).toBe('MERGE_BLOCKED');
    expect(host.sent.filter((action) => action === 'merge')).toHaveLength(1);
  });

  // The rows contain functions because `host` doesn't exist yet when the table is built. In the
  // first row, `open` returns an object, so `&&` goes on to move the head. The row with a head
  // that moves just now changes only the policy's answer: the pull request still shows `HEAD`,
  // which tests the comparison with the policy.
  it.each<[string, (host: Host) => unknown, string]>([
    ['a moved head', () => host.open({ head: 'x' }) && movePr(host), 'HEAD_CHANGED'],
    ['a conflict', () => host.open({ mergeable: false }), 'MERGE_BLOCKED'],
    ['a closed one', () => host.open({ state: 'closed' }), 'MERGE_BLOCKED'],
    ['a stranger', () => Object.assign(host.policy, { can_merge: false }), 'MERGE_BLOCKED'],
    [
      'a head that moves just now',
      () => Object.assign(host.policy, { head_sha: MOVED }),
      'HEAD_CHANGED',
    ],
    ['another base', () => Object.assign(host.policy, { base: 'x' }), 'REMOTE_MISMATCH'],
    ['an unknown actor', () => Object.assign(host.policy, { expected_actor: '' }), 'MERGE_BLOCKED'],
  ])('sends no merge request for %s', async (_name, arrange, code) => {
    arrange(host);
    expect(await codeOf(merge())).toBe(code);
    expect(host.sent).not.toContain('merge');
  });

  it("throws the git host's error if the merge is refused, or a clearer one if the head commit has changed", async () => {
    host.faults.merge = { before: refused };
    // Checks for the same error object, so a definite refusal must be passed on without being
    // wrapped.
    await expect(merge()).rejects.toBe(refused);
    // The head moves while the merge is being refused, so the adapter only learns of it by reading
    // the pull request again.
    host.faults.merge = { before: refused, meanwhile: () => movePr(host) };
    await expect(merge()).rejects.toMatchObject({
      code: 'HEAD_CHANGED',
      detail: { observed_head: MOVED, outcome: 'not_started' },
    });
  });

  it('throws an error about an unknown outcome if the merge cannot be confirmed', async () => {
    host.faults.merge = { before: lost };
    expect(await codeOf(merge())).toBe('OUTCOME_UNKNOWN');
    // The lost request had no effect, so the pull request is still open and can be merged now.
    host.faults = {};
    // Two parents mean an ordinary merge commit instead of a squashed one, so the proof fails
    // although the merge itself went through.
    host.proof.parents = [BASE, HEAD];
    expect(await codeOf(merge())).toBe('OUTCOME_UNKNOWN');
  });
});

/**
 * Changes the head commit in place and leaves the branch name as it is.
 */
function movePr({ pr }: Host) {
  Object.assign((pr as { head: Fields }).head, { sha: MOVED });
}

it('after a lost connection, an edit of a pull request succeeds only if it was actually saved', async () => {
  host.open();
  const edit = { pr_number: 7, title: 'B', body: 'c' };
  host.faults.edit = { after: lost };
  // The edit was saved before the connection was lost, so reading it back confirms it.
  expect((await host.adapter.updatePullRequest(edit)).data).toEqual(edit);
  // The host removes spaces around titles.
  const { data: edited } = await host.adapter.updatePullRequest({ ...edit, title: ' New ' });
  expect(edited.title).toBe('New');
  // This time nothing is saved. The title is still "New" and not "C", so the edit can't be
  // confirmed.
  host.faults.edit = { before: lost };
  const other = host.adapter.updatePullRequest({ pr_number: 7, title: 'C' });
  expect(await codeOf(other)).toBe('OUTCOME_UNKNOWN');

  const comment = { pr_number: 7, body: 'Fine.' };
  const { data } = await host.adapter.commentPullRequest(comment);
  expect(data.comment).toMatchObject({ comment_id: 1, body: 'Fine.', author: 'Ada' });
  // The comment is saved, but its ID is lost with the response. An earlier comment has the same
  // text, so the text can't prove which one is new.
  host.faults['comments.create'] = { after: lost };
  expect(await codeOf(host.adapter.commentPullRequest(comment))).toBe('OUTCOME_UNKNOWN');
});

it('writeFindings replaces a comment only if that comment contains findings of a code review', async () => {
  host.open();
  const marked = '<!-- vostrel-post-code-findings:v1 -->\nNone.';
  expect(await codeOf(host.adapter.writeFindings(7, 'None.'))).toBe('INVALID_ARGUMENT');
  // The host numbers this comment 1 and the marked one below 2, which are the IDs passed to
  // `writeFindings`.
  await host.adapter.commentPullRequest({ pr_number: 7, body: 'Mine.' });
  expect(await codeOf(host.adapter.writeFindings(7, marked, 1))).toBe('ACCESS_DENIED');
  await host.adapter.commentPullRequest({ pr_number: 7, body: marked });
  expect(await codeOf(host.adapter.writeFindings(7, marked, 2))).toBe('done');
});

it('getPullRequest throws an error if a comment is too long, or if the pull request is in another repository', async () => {
  host.open({ head: 'shop' });
  const read = () => host.adapter.getPullRequest({ pr_number: 7, include_comments: true });
  // A single comment of 800,000 characters doesn't fit into a result, and the message tells the
  // user to request less.
  host.comments = [{ id: 1, body: 'x'.repeat(800_000), user: { login: 'a' } }];
  await expect(read()).rejects.toThrow('reduce --limit');
  // Only the repository of the base branch changes. The check must fail even though the number is
  // still 7.
  Object.assign((host.pr as { base: Fields }).base, { repo: { full_name: '02/other' } });
  await expect(read()).rejects.toThrow('belongs to a different managed repository');
});

describe('runManaged', () => {
  const run = (argv: string[], stdin?: string) => runManaged(host.adapter, { argv, stdin });

  // Each row is a list of parameters, so the first one passes an empty `argv`.
  it.each([[[]], [['pr']], [['help']]])(
    'returns the help text for the arguments %j',
    async (argv) => {
      const { stdout, exit_code } = await run(argv);
      expect(stdout.split('\n')).toHaveLength(8);
      expect(exit_code).toBe(0);
    },
  );

  // The number and the options are missing, so the usage must be printed before the arguments are
  // checked.
  it('prints the usage of a command with --help instead of running it', async () => {
    const usage = 'pr merge N --squash --match-head-commit SHA\n';
    expect(await run(['pr', 'merge', '--help'])).toMatchObject({ stdout: usage, exit_code: 0 });
  });

  // "pr toString" makes sure that names inherited from `Object.prototype` don't count as commands,
  // and "pr view 01" that a leading zero isn't accepted. No input is supplied, so even
  // "--body-file -" fails.
  it.each<[string, string]>([
    ['issue list', 'Unknown managed command. Use help.'],
    ['pr toString', 'Unknown managed command. Use help.'],
    ['pr list --state draft', 'Invalid PR state.'],
    ['pr list 7', 'Unexpected positional arguments.'],
    ['pr list --nonsense', "Unknown option '--nonsense'"],
    ['pr list --state', "Option '--state <value>' argument missing"],
    ['pr view 01', 'Expected a positive integer.'],
    ['pr view', 'Supply one pull request number.'],
    ['pr diff 7', 'Only --name-only is currently available.'],
    ['pr create --head a --title b', 'Supply head, base and title.'],
    ['pr comment 7 --body-file notes.txt', 'Use --body-file - with literal stdin.'],
    ['pr comment 7 --body-file -', 'Use --body-file - with literal stdin.'],
    ['pr edit 7', 'Supply title or body.'],
    ['pr merge 7 --squash', 'Supply --squash and --match-head-commit.'],
  ])('returns an error message for the invalid command line "%s"', async (line, message) => {
    const result = await run(line.split(' '));
    // A wrong command line is a completed invocation with exit code 2, not a thrown error.
    expect(result).toMatchObject({ stdout: '', exit_code: 2, invocation_status: 'completed' });
    expect(result.stderr).toContain(message);
    // The command line is checked in full before the host is contacted.
    expect(host.sent).toEqual([]);
  });

  // These errors come from the adapter and are thrown, unlike mistakes in the command line, which
  // yield exit code 2.
  it('throws an error if an argument is invalid or the pull request has changed', async () => {
    host.open();
    expect(await codeOf(run(['pr', 'list', '--limit', '201']))).toBe('INVALID_ARGUMENT');
    expect((await run(['pr', 'list', '--limit', '100'])).exit_code).toBe(0);
    // The pull request is still at `HEAD`, so expecting `MOVED` must stop the merge. This also
    // covers the form of an option with "=".
    expect(
      await codeOf(run(['pr', 'merge', '7', '--squash', `--match-head-commit=${MOVED}`])),
    ).toBe('HEAD_CHANGED');
  });
});
