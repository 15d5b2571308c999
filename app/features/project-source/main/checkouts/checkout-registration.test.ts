/*
 * Checks how a folder is turned into registration data, using git repositories in temporary
 * folders and a scripted GitHub server. The server is started once, and its settings are put into
 * the environment, from which the registration code reads GitHub's host. Each test gets a new
 * project folder, and the tests for GitHub checkouts also add an origin and a matching repository
 * on the server. Because the server outlives the single test, changes to it have to be undone
 * after each one.
 */
import { mkdir } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { ScriptedGitHub } from '../../../../../tests/github/scripted-github';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { createRepositoryFingerprint } from './checkout-fingerprints';
import {
  type CheckoutRegistrationOptions,
  resolveProjectCheckoutRegistration,
} from './checkout-registration';

let github: ScriptedGitHub;
let parent: string;
let project: string;

/**
 * The empty `originRuntimeId` is deliberate: the registration turns it into null, which the first
 * test expects.
 */
const resolve = (folder: string, options: Partial<CheckoutRegistrationOptions> = {}) =>
  resolveProjectCheckoutRegistration(folder, { deviceId: 'd', originRuntimeId: '', ...options });
const git = (...args: string[]) => runGit(args, project);
const setOrigin = (url: string) => git('remote', 'add', 'origin', url);

beforeAll(async () => {
  github = await ScriptedGitHub.start();
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  // Puts the scripted programs first in the search path, so that they are found before installed
  // programs of the same name.
  vi.stubEnv('PATH', github.programs + delimiter + process.env.PATH);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await github.stop();
});
beforeEach(async () => {
  parent = await createTemporaryFolder(onTestFinished);
  project = join(parent, 'shop');
  await mkdir(join(project, 'inner'), { recursive: true });
});

describe('a folder without a GitHub origin', () => {
  it('is identified by its path if the folder has no git remote named “origin”', async () => {
    // The trailing slash must not get into `local_path` or the key, or the same folder would be
    // registered under two identities.
    const plain = await resolve(`${project}/`);
    expect(plain).toMatchObject({
      repository: null,
      origin_status: 'missing',
      managed_source_eligible: false,
      checkout: {
        device_id: 'd',
        local_path: project,
        realpath_key: `path:${project}`,
        checkout_kind: 'unknown',
        origin_runtime_id: null,
      },
    });
    await makeRepository(project);
    const made = await resolve(project, { gitInitializedByVostrel: true });
    // Creating a repository changes nothing but the eligibility, because without an origin the
    // fingerprints are still made from the path alone.
    expect(made).toEqual({ ...plain, managed_source_eligible: true });
    // Without an origin, the requested folder itself is registered, not the top level of the
    // repository around it.
    expect(await resolve(join(project, 'inner'))).toMatchObject({
      checkout: { local_path: join(project, 'inner') },
    });
    await git('config', 'vostrel.managed', 'true');
    // A managed project is registered by its main checkout, so the subfolder now gives the same
    // path and fingerprints as the project folder.
    expect(await resolve(join(project, 'inner'))).toEqual({ ...plain, origin_status: 'managed' });
    // A blank device id is rejected before git is run.
    await expect(resolve(project, { deviceId: ' ' })).rejects.toThrow('identity is unavailable');
  });

  it('is reported as unsupported if its origin is on another host', async () => {
    await makeRepository(project);
    await setOrigin('https://git.example/a/b');
    // Unlike a folder without an origin, a subfolder is registered here as the top level of its
    // repository.
    expect(await resolve(join(project, 'inner'))).toMatchObject({
      origin_status: 'unsupported',
      checkout: { local_path: project, checkout_kind: 'unknown' },
    });
  });
});

describe('a checkout of a repository on GitHub', () => {
  beforeEach(async () => {
    await makeRepository(project);
    // The origin says “Ada/Shop” while the server knows “ada/Shop”. The facts must carry the
    // server's spelling, whereas the fingerprints ignore the case.
    await setOrigin('git@127.0.0.1:Ada/Shop.git');
    const known = await github.addRepository('ada/Shop', project);
    onTestFinished(async () => {
      github.repositories.clear();
      github.refusal = null;
      expect(known.id).toBe(100);
    });
  });

  it('is described by its main checkout, even from a subfolder or worktree', async () => {
    const facts = await resolve(project);
    expect(facts).toMatchObject({
      repository_full_name: 'ada/Shop',
      repository: {
        provider_host: '127.0.0.1',
        provider_repository_id: '100',
        repository_owner_id: '7',
        default_branch: 'main',
        visibility: 'private',
        canonical_clone_url_hash: createRepositoryFingerprint('127.0.0.1', 'ada/shop'),
      },
      origin_status: 'github',
      checkout: {
        local_path: project,
        checkout_kind: 'primary',
        git_remote_fingerprint: createRepositoryFingerprint('127.0.0.1', 'ada/shop'),
      },
    });
    const worktree = join(parent, 'worktree');
    await git('worktree', 'add', '-q', worktree);
    // `toEqual` also covers the fingerprints. They contain the path of the main checkout and the
    // common git folder, so both have to be found from either starting point.
    expect(await resolve(join(project, 'inner'))).toEqual(facts);
    expect(await resolve(worktree)).toEqual(facts);

    const bare = join(parent, 'bare.git');
    await git('clone', '-q', '--bare', project, bare);
    // `git clone` made the local project folder the origin, so the origin has to be pointed at the
    // scripted GitHub before the checkout can count as one from GitHub.
    await runGit(['--git-dir=.', 'remote', 'set-url', 'origin', github.originOf('ada/shop')], bare);
    await runGit(['--git-dir=.', 'worktree', 'add', '-q', join(parent, 'of-bare'), 'main'], bare);
    // The main entry in git's list of worktrees is bare here, so there is no main checkout to
    // prefer and the worktree is registered itself.
    expect(await resolve(join(parent, 'of-bare'))).toMatchObject({
      checkout: { local_path: join(parent, 'of-bare'), checkout_kind: 'worktree' },
    });
  });

  it('is reported as stored on Vostrel Git only if its git settings name a repository there', async () => {
    const facts = await resolve(project);
    await git('config', 'vostrel.managed', 'true');
    // The mark alone isn't enough: with a GitHub origin and no `vostrel.repository`, the code
    // counts as moved to GitHub.
    expect(await resolve(project)).toEqual(facts);
    await git('config', 'vostrel.repository', '01/proj_0123456789ab');
    expect(await resolve(project)).toMatchObject({ repository: null, origin_status: 'managed' });
  });

  it('is recognized after its repository was renamed on GitHub, if there is a token', async () => {
    const [token = ''] = github.tokens;
    const moved = github.repositories.get('ada/shop');
    if (moved) moved.full_name = 'eve/store';
    // The status stays “github” because it follows from the origin's address, even when the lookup
    // finds no repository.
    expect(await resolve(project)).toMatchObject({ repository: null, origin_status: 'github' });
    const required = { requireGithubIdentity: true };
    expect(await resolve(project, { ...required, githubToken: token })).toMatchObject({
      repository_full_name: 'eve/store',
      repository: { provider_repository_id: '100' },
    });
    await expect(resolve(project, required)).rejects.toThrow('could not verify this repository');
  });

  // Status 403 has two meanings: with no requests remaining according to the header it is a rate
  // limit, otherwise it is a lack of access. Status 200 stands for an answer that doesn't describe
  // a repository.
  it.each([
    [{ status: 401 }, 'Connect a GitHub account'],
    [{ status: 403 }, 'cannot access this repository'],
    [{ status: 404 }, 'cannot access this repository'],
    [{ status: 403, headers: { 'x-ratelimit-remaining': '0' } }, 'limiting requests'],
    [{ status: 429 }, 'limiting requests'],
    [{ status: 500 }, 'could not reach GitHub'],
    [{ status: 200 }, 'could not verify'],
  ])('explains the failure if GitHub responds with %j', async (refusal, message) => {
    github.refusal = refusal;
    const withToken = { requireGithubIdentity: true, githubToken: 'a' };
    await expect(resolve(project, withToken)).rejects.toThrow(message);
    // The same refusal is no error if the identity isn't required: the lookup's failure is
    // swallowed and the repository is null.
    expect(await resolve(project)).toMatchObject({ repository: null, origin_status: 'github' });
  });
});
