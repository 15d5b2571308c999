/*
 * Tests the choice of a storage location on real folders. A helper brings a temporary folder into
 * a certain git state, `gatherCustodyProbe` reads the facts from it, and `decideCustodyRoute`
 * turns them into a route. The tests therefore also fail if the two functions no longer agree
 * about a fact. The suggested repository names are tested separately, without a folder.
 */
import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { commitFile, createTemporaryFolder, makeRepository } from '../project-fixture';
import { ensureStarterBaseline, prepareStarterBaseline } from '../starters/starter-baseline';
import { type CustodyProbeFacts, gatherCustodyProbe } from './custody-probe';
import { decideCustodyRoute, requiresGitInit, suggestedRepositoryName } from './custody-route';

// In the fourth case, the name is cut after 100 characters, which leaves 98 letters and `.-`. The
// ending is trimmed after the cut, so 98 letters remain. The name `...` loses all its characters
// and gets the fallback.
it.each([
  ['/home/ada/-- my  shop!?', 'my-shop'],
  ['C:\\work\\a_b.c\\', 'a_b.c'],
  ['/home/...', 'vostrel-project'],
  [`/home/${'a'.repeat(98)}.-${'b'.repeat(20)}`, 'a'.repeat(98)],
  ['/home/shop.git', 'shop'],
])('the suggested repository name for %s is valid', (folder, expected) => {
  expect(suggestedRepositoryName(folder)).toBe(expected);
});

describe('the storage location of a project’s code', () => {
  const onVostrelGit: CustodyProbeFacts = {
    sourceProvider: 'vostrel',
    managedCustodyAvailable: true,
  };
  const withApp: CustodyProbeFacts = { getGitHubAppIdentity: async () => ({ login: 'ada' }) };
  const setOrigin = (url: string) => async (folder: string) => {
    await makeRepository(folder);
    await runGit(['remote', 'add', 'origin', url], folder);
  };
  const setRenamedOrigin = async (folder: string) => {
    await setOrigin('work:a/b')(folder);
    await runGit(['config', 'url.https://github.com/.insteadOf', 'work:'], folder);
  };
  const makeNew = async (folder: string) => {
    await prepareStarterBaseline(folder);
    await ensureStarterBaseline(folder);
  };
  // The origin isn't on GitHub, so without `vostrel.managed` this folder would count as a clone
  // from another host and stay local.
  const makeManaged = async (folder: string) => {
    await setOrigin('https://127.0.0.1:4711/01/proj_0123456789ab.git')(folder);
    await runGit(['config', 'vostrel.managed', 'true'], folder);
  };
  // Leaves out `vostrel.managed`, so the probe has to recognize the folder by
  // `vostrel.repository`.
  const beginSetup = async (folder: string) => {
    await runGit(['init', '-q'], folder);
    await runGit(['config', 'vostrel.repository', '01/proj_0123456789ab'], folder);
    const url = 'https://127.0.0.1:4711/01/proj_0123456789ab.git';
    await runGit(['config', 'remote.origin.url', url], folder);
  };
  const nothing = async () => {};

  // The project with the user's commits isn't moved to Vostrel Git even though that is its
  // provider. It falls through to the GitHub rules, and without an account the result is
  // `prompt-gh`. A clone from GitHub without an account stays local instead, because its origin is
  // decided first.
  it.each<[string, (folder: string) => Promise<unknown>, CustodyProbeFacts, string]>([
    ['an empty folder', nothing, onVostrelGit, 'forge'],
    [
      'an empty folder while Vostrel Git isn’t available',
      nothing,
      { sourceProvider: 'vostrel' },
      'local',
    ],
    ['an empty folder if GitHub is the default', nothing, withApp, 'github'],
    [
      'an empty folder if GitHub is the default but was declined',
      nothing,
      { ...withApp, custodyDeclined: true },
      'local',
    ],
    ['an empty folder if GitHub is the default but nobody is signed in', nothing, {}, 'prompt-gh'],
    ['a new project after a restart', makeNew, onVostrelGit, 'forge'],
    ['a project with commits of the user', makeRepository, onVostrelGit, 'prompt-gh'],
    ['a project that is backed up', makeManaged, onVostrelGit, 'forge'],
    ['a project during its first backup', beginSetup, onVostrelGit, 'forge'],
    [
      'a backed-up project while Vostrel Git isn’t available',
      makeManaged,
      { sourceProvider: 'vostrel' },
      'local',
    ],
    [
      'a clone from GitHub',
      setOrigin('git@github.com:a/b.git'),
      { ...onVostrelGit, ...withApp },
      'github',
    ],
    ['a clone from GitHub whose remote was renamed', setRenamedOrigin, withApp, 'github'],
    [
      'a clone from GitHub if nobody is signed in',
      setOrigin('https://github.com/a/b'),
      {},
      'local',
    ],
    ['a clone from another host', setOrigin('https://example.com/a'), withApp, 'local'],
  ])('is decided correctly for %s', async (_name, prepare, facts, expected) => {
    const folder = await createTemporaryFolder(onTestFinished);
    // Makes sure that the test finds no GitHub account through `gh`, even if the developer has signed in.
    vi.stubEnv('PATH', `${join(folder, '..')}:/usr/bin:/bin`);
    // `/usr/bin` is still in the path and may contain `gh`, so its settings folder must not exist
    // and its token variable must be unset.
    vi.stubEnv('GH_CONFIG_DIR', join(folder, 'no-gh'));
    vi.stubEnv('GH_TOKEN', undefined);
    onTestFinished(() => void vi.unstubAllEnvs());
    await prepare(folder);
    expect(decideCustodyRoute(await gatherCustodyProbe(folder, facts))).toBe(expected);
  });

  // The reasons differ: the first folder has an origin elsewhere, the second is also a managed
  // checkout, and the third has no history of the user.
  it.each([
    ['a clone from another host', setOrigin('https://example.com/a')],
    ['a project on Vostrel Git', makeManaged],
    ['a new project', makeNew],
  ])('is decided without a request to GitHub for %s', async (_place, prepare) => {
    const folder = await createTemporaryFolder(onTestFinished);
    await prepare(folder);
    // The probe asks for this account before it would run `gh`, so a mock without calls rules out
    // both requests.
    const getGitHubAppIdentity = vi.fn(async () => ({ login: 'ada' }));
    await gatherCustodyProbe(folder, { ...onVostrelGit, getGitHubAppIdentity });
    expect(getGitHubAppIdentity).not.toHaveBeenCalled();
  });

  it('is always this computer if the folder is a subfolder, a worktree or an unreadable repository', async () => {
    const folder = await createTemporaryFolder(onTestFinished);
    await makeRepository(folder);
    await commitFile(folder, 'a.txt', 'a');
    await mkdir(join(folder, 'part'));
    await runGit(['worktree', 'add', '-q', join(folder, 'tree')], folder);
    await mkdir(join(folder, 'broken'));
    // The link leads nowhere, so the folder has a `.git` entry without a repository behind it.
    await symlink('/nowhere', join(folder, 'broken/.git'));
    for (const name of ['part', 'tree', 'broken']) {
      const probe = await gatherCustodyProbe(join(folder, name), onVostrelGit);
      // `gitInitializedByVostrel` would otherwise permit Vostrel Git, so this shows that the
      // folder's position is checked first.
      expect(decideCustodyRoute(probe, { gitInitializedByVostrel: true })).toBe('local');
      expect(requiresGitInit(probe)).toBe(false);
    }
  });
});
