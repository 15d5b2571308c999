/*
 * Checks the download of a shared project into a parent folder, the check of access to its
 * repository, and the classification of error messages. The downloads run against a scripted
 * GitHub server, which offers one repository to the whole file, while each test has its own parent
 * folder. Tests steer the server through fields such as `refusal` and `onGh`, which are set back
 * when the test finishes. Many expectations look at the parent folder afterwards, because a failed
 * or repeated download must neither leave anything behind nor overwrite files.
 */
import { chmod, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { ScriptedGitHub } from '../../../../../tests/github/scripted-github';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { type CloneOptions, cloneSharedProjectCheckoutToParent } from './clone-shared-project';
import { provideGitAlone } from './desktop-fixture';
import { getUnfinishedDownloadMarkerPath } from './download-marker';
import type { GitHubConnection } from './github-connection';
import { classifyAccessError, classifyCloneError } from './shared-checkout-failure';
import { checkSharedProjectRepositoryAccess } from './shared-project-access';

let github: ScriptedGitHub;
let parent: string;
let searchPath: string;

const NAME = 'ada/Shop';
const clone = (options: Partial<CloneOptions> = {}) =>
  cloneSharedProjectCheckoutToParent(NAME, {
    deviceId: 'd',
    originRuntimeId: null,
    parentPath: parent,
    // Permits git in every folder, so a refusal isn't covered by these tests.
    mayRunGitIn: async () => true,
    ...options,
  });
/**
 * A function, because `parent` changes with each test. The folder is named after the repository
 * without its owner, in the same upper and lower case.
 */
const destination = () => join(parent, 'Shop');
const entries = () => readdir(parent);

beforeAll(async () => {
  github = await ScriptedGitHub.start();
  const source = join(github.folder, 'source');
  await mkdir(source);
  await makeRepository(source);
  await github.addRepository(NAME, source);
});
afterAll(() => github.stop());
beforeEach(async () => {
  parent = await createTemporaryFolder(onTestFinished);
  // The environment is stubbed for each test, not once for the file, because the cleanup below
  // removes every stub.
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  // Keeps the search path without the scripted programs, for the tests that must run without `gh`.
  searchPath = process.env.PATH ?? '';
  vi.stubEnv('PATH', github.programs + delimiter + searchPath);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    github.isSignedIn = true;
    github.isOldGh = false;
    github.refusal = null;
    github.onGh = () => undefined;
  });
});

describe('cloning a shared project', () => {
  it('clones the repository, and reuses the checkout the next time', async () => {
    github.isOldGh = true;
    // Git reads these variables as settings. This one makes `git clone` name the remote
    // “upstream”, but the registration looks for “origin”, so the download must work regardless of
    // the user's setting.
    const own = { KEY_0: 'clone.defaultRemoteName', VALUE_0: 'upstream', COUNT: '1' };
    for (const [name, value] of Object.entries(own)) vi.stubEnv(`GIT_CONFIG_${name}`, value);
    const first = await clone();
    expect(first).toMatchObject({
      success: true,
      path: destination(),
      repository_full_name: NAME,
      checkout: { local_path: destination(), checkout_kind: 'primary' },
    });
    expect(await entries()).toEqual(['Shop']);
    expect(await readFile(join(destination(), 'readme.md'), 'utf8')).toBe('A project');
    await writeFile(join(destination(), 'readme.md'), 'My own words');
    // The edited file shows that the second call recognizes the existing checkout instead of
    // downloading over it.
    expect(await clone()).toEqual(first);
    expect(await readFile(join(destination(), 'readme.md'), 'utf8')).toBe('My own words');
  });

  it('works without `gh` if a GitHub account is connected', async () => {
    const [token] = github.tokens;
    const connection: GitHubConnection = {
      generation: () => 1,
      repositoryToken: async () => null,
      // The token reaches the commands only through their environment, since `repositoryToken`
      // returns null. The connection's values come after `base` and therefore win.
      commandEnvironment: async (base) => ({
        ...base,
        GH_TOKEN: token,
        VOSTREL_GITHUB_MANAGED: '1',
        VOSTREL_GITHUB_REPOSITORY_ID: '100',
      }),
    };
    await provideGitAlone(searchPath);
    const first = await clone({ github: connection });
    expect(first).toMatchObject({ success: true, repository: { provider_repository_id: '100' } });
    expect(await clone({ github: connection })).toEqual(first);
  });

  // The functions call `destination()` only when the test runs. While this table is built,
  // `parent` has no value yet.
  it.each([
    ['a folder without a repository', async () => writeFile(join(destination(), 'a.txt'), 'a')],
    ['another repository', async () => makeRepository(destination())],
  ])('fails and changes nothing if the destination is %s', async (_what, fill) => {
    await mkdir(destination());
    await fill();
    const before = await readdir(destination());
    expect(await clone()).toMatchObject({
      success: false,
      code: 'destination_occupied',
      error: expect.stringContaining('does not match this project'),
      details: expect.stringContaining(destination()),
    });
    expect(await readdir(destination())).toEqual(before);
  });

  it('never accepts an incomplete checkout after an interruption', async () => {
    // Lets only `gh repo` fail. For other commands the handler returns undefined, as the default
    // handler does.
    github.onGh = ([command]) => (command === 'repo' ? { code: 1, stderr: 'HTTP 429' } : undefined);
    expect(await clone()).toMatchObject({ code: 'github_rate_limited', retryable: true });
    expect(await entries()).toEqual([]);

    github.onGh = () => undefined;
    await clone();
    const marker = getUnfinishedDownloadMarkerPath(destination());
    // Recreates an interrupted download: the marker exists and a file of the commit is missing.
    // Such a checkout must be refused, although its origin matches.
    await writeFile(marker, '');
    await rm(join(destination(), 'readme.md'));
    expect(await clone()).toMatchObject({
      code: 'checkout_inspection_failed',
      error: expect.stringContaining('Your files are safe.'),
    });
    // Restores the missing file from the repository. The checkout is now complete, so the next
    // call accepts it and also removes the marker.
    await runGit(['checkout', '.'], destination());
    expect(await clone()).toMatchObject({ success: true });
    expect(await entries()).toEqual(['Shop']);

    // Simulates an interruption before anything was downloaded.
    await rm(destination(), { recursive: true });
    // The marker lies outside the destination, so it can exist without it. A marker alone must not
    // block a new download.
    await writeFile(marker, '');
    expect(await clone()).toMatchObject({ success: true });
  });

  it('fails if the parent folder is missing or read-only', async () => {
    expect(await clone({ parentPath: join(parent, 'none') })).toMatchObject({
      code: 'destination_unavailable',
      error: 'Choose an existing folder for this project.',
    });
    // Skips the test for root, who can write to every folder.
    if (process.getuid?.() === 0) return;
    // Allows listing and entering the folder, but not creating anything in it.
    await chmod(parent, 0o500);
    expect(await clone()).toMatchObject({ code: 'destination_unavailable' });
    // Gives the write permission back, because a folder's entries can't be deleted without it.
    await chmod(parent, 0o700);
  });
});

describe('checking the access to a repository', () => {
  const check = (name = NAME) => checkSharedProjectRepositoryAccess(name, { cwd: parent });

  it.each([
    ['invalid_repository', 'ada', {}],
    ['github_auth_required', NAME, { isSignedIn: false }],
    ['github_rate_limited', NAME, { refusal: { status: 429 } }],
    ['github_repository_inaccessible', 'ada/gone', {}],
  ])(
    "reports why the repository can't be accessed with the error code %s",
    async (code, name, state) => {
      // Changes the shared server for this case only; the cleanup registered in `beforeEach` sets
      // these fields back.
      Object.assign(github, state);
      expect(await check(name)).toMatchObject({ success: false, code });
    },
  );

  it("removes tokens from the error output of `gh`, and reports if `gh` isn't installed", async () => {
    const token = `github_pat_${'a1'.repeat(20)}`;
    // The token appears twice, inside an address and as a plain word, and both have to be removed.
    // “refused” must remain, so dropping the whole output wouldn't pass.
    github.onGh = ([command]) =>
      command === 'api'
        ? { code: 1, stderr: `https://${token}@127.0.0.1 refused ${token}` }
        : undefined;
    const answer = await check();
    expect(answer).toMatchObject({ success: false, details: expect.stringContaining('refused') });
    expect(JSON.stringify(answer)).not.toContain(token);

    await provideGitAlone(searchPath);
    expect(await check()).toMatchObject({ code: 'github_cli_unavailable' });
  });
});

// Each row gives a message, its reason when access is checked, and its reason when cloning. The
// two can differ: “Permission denied” means no access in a check, but an unusable destination in a
// clone. Names inside messages must not mislead: the repository “rate-limit” isn't a rate limit,
// and the folder “openssl” isn't a connection problem.
it.each([
  ["fatal: repository 'https://github.com/ada/rate-limit.git/' not found", 'noAccess', 'noAccess'],
  ["Cloning into '/home/ada/openssl'...\nfatal: early EOF", 'unknown', 'cloneFailed'],
  [
    "fatal: unable to access 'https://github.com/a/b.git/': Could not resolve host: github.com",
    'noNetwork',
    'lostNetwork',
  ],
  ['The requested URL returned error: 403', 'noAccess', 'noAccess'],
  ['gh: API rate limit exceeded (HTTP/2 429)', 'limited', 'limited'],
  ['Resource protected by organization SAML enforcement', 'noAccess', 'noAccess'],
  ['Your token has insufficient scopes', 'noAccess', 'noAccess'],
  ["fatal: could not create work tree dir 'x': Permission denied", 'noAccess', 'noPlace'],
  ['error: unable to write file a.txt\nfatal: No space left on device', 'unknown', 'noPlace'],
  ['gh: Bad credentials (HTTP 401)', 'signedOut', 'signedOut'],
  ["You aren't signed in: not logged in to 'github.com'", 'signedOut', 'signedOut'],
  ['net/http: TLS handshake timeout', 'slowAccess', 'slowClone'],
])('the reason for a failed download is recognized from "%s"', (words, ofAccess, ofClone) => {
  expect(classifyAccessError(new Error(words))).toBe(ofAccess);
  expect(classifyCloneError(new Error(words), 'gh')).toBe(ofClone);
});
