/*
 * Exercises GitHubProjectCredentials, partly against real temporary git repositories, while the
 * cloud service, the clock and the runtime proof are faked through shared variables. These are
 * reset before each test and read at the time of a call, so a test can change them while it keeps
 * using the same instance. Sent requests land in bodies, which shows what was asked for, or that
 * nothing was sent.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { createTemporaryFolder, makeRepository } from '../../project-fixture';
import type { CloudProject } from './checkout-project';
import { GitHubProjectCredentials } from './project-credentials';

const ADA = { login: 'ada', accountId: 7 };
const NOW = Date.parse('2030-01-01T12:00:00Z');
/**
 * Gives an ISO time relative to NOW: after(3600) is 13:00:00 and after(59) is 12:00:59, both in
 * UTC.
 */
const after = (seconds: number) => new Date(NOW + seconds * 1000).toISOString();

let folder: string;
let projects: CloudProject[];
let bodies: { target: object; purpose: string }[];
let answer: Record<string, unknown>;
let now: number;
let proofEnds: string;
let epoch: string;

beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  [projects, bodies, now, proofEnds, epoch] = [[], [], NOW, after(3600), 'first'];
  answer = {
    password: 'ghu_a',
    expires_at: after(3600),
    github_user_id: 7,
    github_login: 'ada',
    repository_id: '100',
    repository_full_name: 'Ada/Shop',
  };
});

const open = () =>
  new GitHubProjectCredentials({
    apiBaseUrl: 'http://cloud',
    getAccountId: () => 'ann',
    getAccessToken: async () => 'token',
    getRuntimeProof: async () => ({
      proof: 'proof',
      runtimeId: 'r',
      runtimeGeneration: 1,
      processEpoch: epoch,
      expiresAt: proofEnds,
    }),
    listProjects: async () => projects,
    now: () => now,
    fetch: (async (_url: string, { body }: RequestInit) => {
      // The body is recorded before the answer is given, so requests whose answer is later refused
      // count too.
      bodies.push(JSON.parse(String(body)));
      return Response.json(answer);
    }) as typeof fetch,
  });

it('a credential is requested for the project’s repository, even from a worktree', async () => {
  await makeRepository(folder);
  await runGit(['remote', 'add', 'origin', 'git@github.com:ada/shop.git'], folder);
  const worktree = join(await createTemporaryFolder(onTestFinished), 'chat');
  await runGit(['worktree', 'add', '-q', worktree], folder);
  const credentials = open();
  const ask = (more = {}) => credentials.credential({ cwd: worktree, ...more }, ADA, 1);

  await ask();
  // No project is listed yet, so the target falls back to the name in origin. The answer says
  // Ada/Shop, which is accepted although the case differs.
  const named = { kind: 'repository', full_name: 'ada/shop' };
  expect(bodies.pop()).toEqual({ target: named, purpose: 'write' });

  const project = { id: 'proj_1', path: folder, repository_full_name: 'ada/shop' };
  projects = [{ id: 'proj_2', path: null }, project];
  // Without this, the lookup that found no project would still be served from the cache, because
  // the clock doesn't move.
  credentials.forget();
  await ask({ purpose: 'read' });
  const target = { kind: 'project', project_id: 'proj_1' };
  expect(bodies.pop()).toEqual({ target, purpose: 'read' });

  // The mismatch is thrown before anything is sent, so bodies stays empty.
  await expect(ask({ repository: 'eve/shop' })).rejects.toThrow('differs from this project’s');
  expect(bodies).toEqual([]);

  // Simulates a repository that was renamed on GitHub.
  projects = [{ ...project, repository_full_name: 'ada/store' }];
  // The cached lookup still says ada/shop. This passes because a mismatch clears the lookups and
  // reads the project list a second time.
  answer.repository_full_name = 'ada/store';
  await ask({ repository: 'ada/store' });
  expect(bodies.pop()).toEqual({ target, purpose: 'write' });
});

it('projectForCheckout finds a worktree’s project on a case-sensitive macOS disk', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  onTestFinished(() => void vi.restoreAllMocks());
  const [main, worktree] = [join(folder, 'Shop'), join(folder, 'Chat')];
  await mkdir(main);
  await makeRepository(main);
  await runGit(['worktree', 'add', '-q', worktree], main);
  projects = [{ id: 'proj_1', path: main }];
  expect(await open().projectForCheckout(worktree)).toBe(projects[0]);
});

it('a credential is reused until it expires, or until the connection or the agent runtime changes', async () => {
  const credentials = open();
  const ask = (generation = 1) =>
    credentials.credential({ repository: 'ada/shop' }, ADA, generation);
  // The first two calls overlap and share one request, and the third is answered from the cache.
  await Promise.all([ask(), ask()]);
  await ask();
  expect(bodies).toHaveLength(1);
  // The generation and the runtime's epoch are both part of the cache key, so each change causes
  // one more request.
  await ask(2);
  epoch = 'second';
  await ask();
  expect(bodies).toHaveLength(3);
  // One second past the five-minute limit for reuse. The answer itself lasts an hour, so the limit
  // is what ends the reuse here.
  now += 301_000;
  await ask();
  expect(bodies).toHaveLength(4);
});

// Each row spoils one field of an otherwise acceptable answer. 59 seconds is below the required
// minute, and the ID 100 is refused because it is a number and not a string.
it.each([
  { expires_at: after(59) },
  { github_user_id: 8 },
  { repository_full_name: 'eve/shop' },
  { repository_id: 100 },
  { password: null },
])('a credential from the cloud service is rejected with %o', async (change) => {
  Object.assign(answer, change);
  const credential = open().credential({ repository: 'ada/shop' }, ADA, 1);
  await expect(credential).rejects.toThrow('invalid repository credential');
});

it('a request for a GitHub credential succeeds even if a simultaneous request for another repository is refused', async () => {
  const credentials = open();
  const ask = (repository: string) => credentials.credential({ repository }, ADA, 1);
  // Both answers name Ada/Shop, so the first request is refused. That empties the caches but must
  // leave the other request running.
  const [refused, given] = await Promise.allSettled([ask('ada/other'), ask('ada/shop')]);
  expect(refused).toMatchObject({ status: 'rejected' });
  expect(given).toMatchObject({ value: { token: 'ghu_a' } });
});

it("the commit author's name and email address are available after the agent runtime's authorization has expired", async () => {
  // The proof ended a second ago. That stops a credential request, but an identity is returned
  // before a proof is asked for.
  proofEnds = after(-1);
  const credentials = open();
  const shop = { repository: 'ada/shop' };
  await expect(credentials.credential(shop, ADA, 1)).rejects.toThrow('runtime must reconnect');
  expect(await credentials.credential({ purpose: 'identity' }, ADA, 1)).toEqual({
    token: null,
    managed: true,
    identity: { name: 'ada', email: '7+ada@users.noreply.github.com' },
  });
  expect(bodies).toEqual([]);
});
