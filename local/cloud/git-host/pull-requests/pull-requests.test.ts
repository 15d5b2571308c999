/*
 * Checks pull requests from creation to merge against a running test service and real git.
 * Requests go through `project.ask` as the owner or guest, or through `askWithToken` as an agent,
 * while most branches are written straight into the repository folder. The tests share one
 * project, and its main branch moves on with every merge. So each test uses branch names of its
 * own and reads the commit of main when it needs it. Pull requests that stay open remain visible
 * to later tests.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { text as streamText } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { startTestService, type TestCaller, type TestService } from '../../test-service';
import {
  addTestProjectMember,
  createHostedTestProject,
  type HostedProject,
} from '../git-host-fixture';

let service: TestService;
let owner: TestCaller;
let guest: TestCaller;
let project: HostedProject;
/**
 * The git host's address for pushing with a minted token. Pushes that must pass through the
 * service use it instead of the folder.
 */
let address: string;
/** The path of the repository in the service's data folder. Using it is faster than using the git host's address. */
let repository: string;

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  guest = await service.signIn('collaborator');
  project = await createHostedTestProject(owner, 'proposals');
  address = project.address(await project.mint());
  repository = join(service.dataFolder, 'repositories', `${project.id}.git`);
  await project.commit('notes.txt', 'first\n');
  // The other helpers start from main, so it has to exist before the first test.
  await project.git('push', '--quiet', repository, 'main');
});
afterAll(async () => {
  await project.remove();
  await service.close();
});

/** Creates a branch with one more commit than main, as if it had been pushed. */
async function pushBranch(name: string, file = `${name}.txt`, text = 'new\n'): Promise<string> {
  const message = `Change ${file}`;
  // `--force` lets a test replace an existing branch by a commit that doesn't contain the old one,
  // as the test with `dropped` does.
  const importing = execFile('git', ['-C', repository, 'fast-import', '--quiet', '--force']);
  // The `data` lines announce lengths that git counts in bytes but `length` counts in UTF-16
  // units, so names and texts must be ASCII. `get-mark` prints the ID of the new commit, which
  // becomes the return value.
  importing.stdin?.end(
    `commit refs/heads/${name}\nmark :1\ncommitter Ann <ann@example.com> ${Math.floor(Date.now() / 1000)} +0000
data ${message.length}\n${message}\nfrom refs/heads/main^0
M 100644 inline ${file}\ndata ${text.length}\n${text}\nget-mark :1\n`,
  );
  return (await streamText(importing.stdout as Readable)).trim();
}

/** Adds a commit to an existing branch. */
async function pushMore(name: string, file: string, text: string): Promise<string> {
  // Unlike `pushBranch`, this builds on the latest commit of the branch itself and not on main,
  // which needs a working copy for the commit.
  const clone = await mkdtemp(join(tmpdir(), 'more-'));
  const git = (...args: string[]) => project.git('-C', clone, ...args);
  try {
    await git('clone', '--quiet', '--branch', name, repository, '.');
    await writeFile(join(clone, file), text);
    await git('add', '--all');
    await git('-c', 'user.name=Ann', '-c', 'user.email=ann@example.com', 'commit', '-qm', file);
    await git('push', '--quiet', 'origin', name);
    return await git('rev-parse', 'HEAD');
  } finally {
    await rm(clone, { recursive: true });
  }
}

async function propose(head: string, title = `Bring ${head}`) {
  const answer = await project.ask(owner, {
    action: 'create',
    head,
    base: 'main',
    title,
    body: '',
  });
  // Checked here, so that a refused creation fails at its cause and not at a later step.
  expect(answer).toMatchObject({ status: 200, body: { state: 'open', merged: false } });
  return answer.body as { number: number };
}

/**
 * `expected_head` is the commit that the caller has seen. The answer isn't checked here, because
 * several tests expect a refusal.
 */
const merge = (number: number, expected_head: string) =>
  project.ask(owner, { action: 'merge', number, method: 'squash', expected_head });

const main = () => project.git('-C', repository, 'rev-parse', 'main');

it('finding pull requests returns an empty list before the first push', async () => {
  // Needs a project of its own, because `beforeAll` has already pushed to the shared one.
  const unpushed = await createHostedTestProject(owner, 'unpushed');
  const wanted = { action: 'find', head: 'a', base: 'main', state: 'closed' };
  expect(await unpushed.ask(owner, wanted)).toMatchObject({ status: 200, body: [] });
  await unpushed.remove();
});

describe('a pull request', () => {
  it('can be created, read, discussed and merged', async () => {
    const head = await pushBranch('feature');
    // Read before the merge, to be compared with the parent of the merge commit below.
    const before = await main();
    const { number } = await propose('feature', 'Add a feature');
    const name = `${project.id.slice(5, 7)}/${project.id}`;
    const read = (action: object) => project.ask(owner, { number, ...action });
    expect((await read({ action: 'get' })).body).toMatchObject({
      number,
      html_url: `${project.origin}/${name}/pulls/${number}`,
      title: 'Add a feature',
      draft: false,
      head: { ref: 'feature', sha: head, repo: { full_name: name } },
      base: { ref: 'main', sha: before, repo: { full_name: name } },
      user: { login: expect.stringMatching(/^vostrel-user-[0-9a-f]{24}$/), full_name: 'Host' },
      additions: 1,
      deletions: 0,
      changed_files: 1,
      mergeable: true,
    });
    expect((await read({ action: 'files.list' })).body).toMatchObject({
      items: [{ filename: 'feature.txt', status: 'added', patch: '@@ -0,0 +1 @@\n+new' }],
      truncated: false,
    });
    // Changing only the title must leave the body as it was.
    expect((await read({ action: 'edit', title: 'Better' })).body).toMatchObject({
      title: 'Better',
      body: '',
    });
    // The HTML comment must not reach the commit message: the log below expects just `Why` as its
    // body.
    await read({ action: 'edit', body: 'Why\n\n<!-- how it was written -->' });
    await read({ action: 'comments.upsert', body: 'Looks good' });
    const [comment] = (await read({ action: 'comments.list' })).body;
    // With `comment_id`, the upsert changes the existing comment, so the activity below lists a
    // single one.
    await read({ action: 'comments.upsert', body: 'Looks fine', comment_id: comment.id });
    expect((await read({ action: 'activity' })).body).toMatchObject({
      comments: [{ author: 'Host', authorEmail: 'host@vostrel.localhost', body: 'Looks fine' }],
      commits: [
        { sha: head, message: 'Change feature.txt', author: 'Ann', authorEmail: 'ann@example.com' },
      ],
    });

    // The totals must still be those of the proposal, although main now contains the changes.
    expect(await merge(number, head)).toMatchObject({
      status: 200,
      body: { merged: true, state: 'closed', additions: 1, changed_files: 1 },
    });
    // A squash has a single parent, so `%P` prints nothing but the former commit of main. The
    // subject uses the edited title.
    expect(await project.git('-C', repository, 'log', '-1', '--format=%s|%an|%P|%b', 'main')).toBe(
      `Better (#${number})|Host|${before}|Why`,
    );
    expect(await project.git('-C', repository, 'show', 'main:feature.txt')).toBe('new');
    expect((await merge(number, head)).status).toBe(409);
  });

  it('can be merged after a failed attempt, even if git has deleted the merge commit of that attempt', async () => {
    const head = await pushBranch('broken-off');
    const { number } = await propose('broken-off');
    // Git refuses to update a ref while its lock file exists, so the merge fails when it tries to
    // move main.
    const lock = join(repository, 'refs/heads/main.lock');
    await writeFile(lock, '');
    expect((await merge(number, head)).status).toBe(500);
    await rm(lock);
    // The merge commit of the failed attempt is on no branch, so pruning without a waiting time
    // deletes it.
    await project.git('-C', repository, 'prune', '--expire=now');

    await project.commit('after.txt', 'pushed');
    await project.git('push', '--quiet', address, 'HEAD:refs/heads/after');
    // The stored merge commit no longer exists. The service must notice this before it asks git
    // about the commit's history, which would fail.
    expect((await project.ask(owner, { action: 'get', number })).body.state).toBe('open');
    expect(await merge(number, head)).toMatchObject({ status: 200, body: { merged: true } });
  });

  it('with missing commits does not prevent other pull requests from being listed and merged', async () => {
    const [gone, head] = [await pushBranch('gone'), await pushBranch('beside')];
    const [lost, { number }] = [await propose('gone'), await propose('beside')];
    // Git stores a loose object in a folder named after the first two characters of its ID. Moving
    // the file away makes the commit of `gone` unreadable.
    const object = join(repository, 'objects', gone.slice(0, 2), gone.slice(2));
    await rename(object, `${object}.away`);
    // Checked commits are remembered in memory, and unchanged branches aren't checked again. After
    // the restart, the list has to ask git about the missing commit.
    await service.restart();
    const { items } = (await project.ask(owner, { action: 'list', state: 'open' })).body;
    expect(items.map((one: { number: number }) => one.number)).toContain(number);
    expect(items.map((one: { number: number }) => one.number)).not.toContain(lost.number);
    expect((await merge(number, head)).status).toBe(200);
    // Later tests use the same repository, so the commit is put back.
    await rename(`${object}.away`, object);
  });

  it('is refused if it has nothing to merge, is outdated or has conflicts', async () => {
    const head = await pushBranch('refused', 'notes.txt', 'mine\n');
    const { number } = await propose('refused');
    const create = (changes: object) =>
      project.ask(owner, {
        action: 'create',
        head: 'refused',
        base: 'main',
        title: 'T',
        body: '',
        ...changes,
      });
    // In order: the same two branches again, main into itself, a valid name that was not pushed, a
    // name that git would take for an option, and a name with two dots, which git forbids.
    for (const [changes, code] of [
      [{}, 'already_open'],
      [{ head: 'main' }, 'nothing_to_merge'],
      [{ head: 'nowhere' }, 'branch_not_found'],
      [{ head: '--all' }, 'invalid_branch'],
      [{ base: 'a..b' }, 'invalid_branch'],
    ] as const) {
      expect(await create(changes)).toMatchObject({ status: 422, body: { error: { code } } });
    }
    const untouched = await main();
    // The commit of main stands for an outdated view of the branch, because it isn't the head of
    // `refused`.
    expect(await merge(number, untouched ?? '')).toMatchObject({
      status: 409,
      body: { error: { code: 'head_moved' } },
    });
    // Both branches start from the same main and replace the one line of `notes.txt` differently,
    // so merging this one first makes the other conflict.
    const other = await pushBranch('other', 'notes.txt', 'yours\n');
    const { number: first } = await propose('other');
    await merge(first, other);
    const conflicting = await main();
    expect(await merge(number, head)).toMatchObject({
      status: 409,
      body: { error: { code: 'merge_conflict', message: expect.stringContaining('notes.txt') } },
    });
    // A merge with conflicts must leave main where it was, and the pull request open.
    expect(await main()).toBe(conflicting);
    expect((await project.ask(owner, { action: 'get', number })).body).toMatchObject({
      state: 'open',
      mergeable: false,
    });
  });

  it('merges only the new changes of a branch that was merged before', async () => {
    const first = await pushBranch('again', 'notes.txt', 'again\n');
    const { number } = await propose('again');
    expect((await merge(number, first)).status).toBe(200);
    // A squash doesn't add the branch's own commits to main, so git still sees the old common
    // commit. Since then, both sides have changed `notes.txt`, and a merge from there would
    // conflict. Only `again.txt` is new after the first merge, so main must keep `taken back`.
    await pushMore('main', 'notes.txt', 'taken back\n');
    const second = await pushMore('again', 'again.txt', 'new\n');
    const { number: next } = await propose('again');
    const { body } = await project.ask(owner, { action: 'get', number: next });
    expect(body).toMatchObject({ mergeable: true });
    expect((await merge(next, second)).status).toBe(200);
    expect(await project.git('-C', repository, 'show', 'main:notes.txt')).toBe('taken back');
    expect(await project.git('-C', repository, 'show', 'main:again.txt')).toBe('new');
  });

  it('reports a full disk, and can be merged once there is space', async () => {
    const head = await pushBranch('roomy');
    const { number } = await propose('roomy');
    const git = join(service.dataFolder, 'git-without-room');
    const refusal = 'fatal: unable to write loose object file: No space left on device';
    // Stands in for git and fails only for `commit-tree`, with the message of a full disk. Other
    // commands go to the real git, so the merge gets as far as writing its commit.
    const script = `#!/bin/sh\ncase "$*" in *commit-tree*) echo '${refusal}' >&2; exit 128;; esac\nexec git "$@"\n`;
    await writeFile(git, script, { mode: 0o755 });
    vi.stubEnv('VOSTREL_GIT_BIN', git);
    const refused = await merge(number, head);
    // Restored before the checks, so that a failing check doesn't leave the replacement in place.
    vi.unstubAllEnvs();
    expect(refused).toMatchObject({ status: 409, body: { error: { code: 'disk_full' } } });
    expect((await merge(number, head)).status).toBe(200);

    const next = await pushBranch('roomier');
    const { number: second } = await propose('roomier');
    // This time git has room, but the database refuses to record the merge. Main has moved by
    // then, so the next read must find the merge commit in it and report the pull request as
    // merged.
    const note = "UPDATE ON pull_requests WHEN NEW.state = 'merged'";
    const mergeNext = async () => expect((await merge(second, next)).status).toBe(507);
    await service.refuseWrite(note, mergeNext, 'no space left on device');
    const { body } = await project.ask(owner, { action: 'get', number: second });
    expect(body).toMatchObject({ state: 'closed', merged: true });
  });

  it('keeps its changes if another pull request is merged at the same time', async () => {
    const heads = [await pushBranch('one'), await pushBranch('two')];
    const numbers = [(await propose('one')).number, (await propose('two')).number];
    // Both requests start from the same main. Whichever comes second must build on the result of
    // the first, or one of the two files would be missing.
    const answers = await Promise.all(
      numbers.map((number, place) => merge(number, heads[place] ?? '')),
    );
    expect(answers.map(({ status }) => status)).toEqual([200, 200]);
    // `ls-tree` sorts by name, so `one.txt` comes first regardless of which merge was faster.
    expect(await project.git('-C', repository, 'ls-tree', '--name-only', 'main')).toMatch(
      /one.txt[\s\S]*two.txt/,
    );
  });

  it.each([
    ['after the merge', true],
    ['before the merge', false],
  ])(
    'is shown as merged only if its changes are in the base branch, despite a database error %s',
    async (_, hasMoved) => {
      const name = `killed-${hasMoved}`;
      const head = await pushBranch(name);
      const { number } = await propose(name);
      const before = await main();
      // A merge writes the row twice: with its merge commit while the state is still `open`, and
      // as `merged` once main has moved. Refusing one of these writes stops the merge after or
      // before the move.
      const write = `UPDATE ON pull_requests WHEN NEW.state = '${hasMoved ? 'merged' : 'open'}'`;
      await service.refuseWrite(write, async () => {
        expect((await merge(number, head)).status).toBe(500);
      });
      const { body } = await project.ask(owner, { action: 'get', number });
      // The first check compares the answer with git, and the second proves that the error struck
      // at the intended point.
      expect(body.merged).toBe((await main()) !== before);
      expect(body.merged).toBe(hasMoved);
    },
  );

  it('is updated after pushes to its branches', async () => {
    const read = async (number: number) =>
      (await project.ask(owner, { action: 'get', number })).body;
    const merged = await pushBranch('by-hand');
    const { number: first } = await propose('by-hand');
    // Moves main to the commit of the branch without a merge by the service. The addition is still
    // counted, because the diff uses the base commit that was kept before.
    await project.git('-C', repository, 'update-ref', 'refs/heads/main', 'by-hand');
    expect(await read(first)).toMatchObject({ merged: true, head: { sha: merged }, additions: 1 });

    await pushBranch('dropped');
    const { number: second } = await propose('dropped');
    const last = await pushBranch('dropped', 'dropped.txt', 'more\n');
    // The second commit was written without the service, but the deletion goes through its
    // address. The closed pull request must still show that last commit, and not the one it was
    // created with.
    await project.git('push', '--quiet', address, ':dropped');
    expect(await read(second)).toMatchObject({
      merged: false,
      state: 'closed',
      head: { sha: last },
    });
    const find = (state: string) =>
      project.ask(owner, { action: 'find', head: 'dropped', base: 'main', state });
    expect((await find('closed')).body).toMatchObject([{ number: second }]);
    expect((await find('open')).body).toEqual([]);

    await pushBranch('put-back');
    const { number: third } = await propose('put-back');
    // The branch now has nothing that main lacks, which alone would look like a merge. But the
    // commit proposed before isn't in main, so the pull request stays open.
    await project.git('-C', repository, 'update-ref', 'refs/heads/put-back', 'main');
    expect(await read(third)).toMatchObject({ merged: false, state: 'open' });
  });

  it('can be merged by an agent with a git token, and the agent can then read the result', async () => {
    const head = await pushBranch('agent');
    const token = await project.mint();
    const ask = (action: object) => project.askWithToken(token, action);
    const { number } = await propose('agent');
    // Earlier tests leave pull requests open, so a limit of 1 returns the newest and announces a
    // second page.
    expect(await ask({ action: 'list', state: 'open', limit: 1 })).toMatchObject({
      status: 200,
      body: { items: [{ number }], truncated: true, next_page: 2 },
    });
    expect((await ask({ action: 'comments.list', number, limit: 200 })).body).toEqual({
      items: [],
      truncated: false,
      next_page: null,
    });
    const base_sha = await main();
    const policy = {
      can_merge: true,
      squash_allowed: true,
      head_sha: head,
      base: 'main',
      base_sha,
    };
    expect((await ask({ action: 'merge.policy', number })).body).toMatchObject(policy);
    // Moves main after the agent has read the policy. The merge is refused although the request
    // names no base commit, and the same request succeeds once the policy has been read again.
    await pushBranch('between');
    await project.git('-C', repository, 'update-ref', 'refs/heads/main', 'between');
    const wanted = { action: 'merge', number, method: 'squash', expected_head: head };
    expect(await ask(wanted)).toMatchObject({
      status: 409,
      body: { error: { code: 'base_moved' } },
    });
    const { expected_actor, base_sha: parent } = (await ask({ action: 'merge.policy', number }))
      .body as Record<string, string>;
    const { body } = await ask(wanted);
    // The recorded merger must be the actor that the policy announced, and the only parent the
    // base commit from the second policy.
    expect((await ask({ action: 'merge.result', number })).body).toEqual({
      head_sha: head,
      merge_commit_sha: (body as { merge_commit_sha: string }).merge_commit_sha,
      merged_by: expected_actor,
      expected_actor,
      parents: [parent],
    });
    expect((await project.askWithToken('invented', wanted)).status).toBe(401);
  });

  it('can be read and commented on by project members, but not changed or merged', async () => {
    // In the patch, each line becomes `+long` and a line break, which takes 7 bytes as JSON. That
    // makes 1,200,000 × 7 = 8,400,000 bytes, more than the 6,291,456 allowed for patches.
    const head = await pushBranch('shared', 'shared.txt', 'long\n'.repeat(1_200_000));
    const { number } = await propose('shared');
    const read = () => project.ask(guest, { action: 'get', number });
    // To someone outside the project, the answer is the same as if it didn't exist. A member gets
    // 403 below for actions that aren't allowed.
    expect((await read()).status).toBe(404);
    await addTestProjectMember(owner, guest, project.id);
    expect((await read()).status).toBe(200);
    const comment = { action: 'comments.create', number, body: 'Why?' };
    expect((await project.ask(guest, comment)).body).toMatchObject({
      user: { full_name: 'Collaborator' },
    });
    // The lines are left out, but the file and its counts remain, because they come from a
    // separate list.
    expect((await project.ask(guest, { action: 'files.list', number })).body).toEqual({
      items: [{ filename: 'shared.txt', status: 'added', additions: 1_200_000, deletions: 0 }],
      truncated: false,
      next_page: null,
      warning: 'Some changes are too large to display.',
    });
    for (const action of [
      { action: 'merge', number, expected_head: head },
      { action: 'edit', number, title: 'Mine' },
    ]) {
      expect((await project.ask(guest, action)).status).toBe(403);
    }
    await owner.json('DELETE', `/projects/${project.id}/members/${guest.id}`);
    // Access ends with the membership, even for a comment that was accepted before.
    expect((await project.ask(guest, comment)).status).toBe(404);
  });
});
