/*
 * Checks that creating and merging a pull request works for many spellings of the `origin` address
 * and for several sign-ins. `beforeAll` sets up one project on a simulated GitHub and replaces SSH
 * with a local script. Each case sets up a sign-in and then runs `createAndMergePullRequest` on a
 * new branch. The cases share the folder, the environment and `credential`, and changes to the
 * sign-in stay in place, so their order matters.
 */
import { chmod, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { type GitHub, isGhInstalled } from '../../../../../../tests/github/github';
import type { GitHubCommandCredential } from '../../custody/github/github-integration';
import { closedPrStartPoint } from '../../merged-work/closed-pr-start-point';
import type { PullRequestService } from '../../workspace/observation/pull-requests';
import { findCheckout } from '../../workspace/worktrees/checkout';
import { createPullRequestService } from '../pull-requests';
import { createGitHubProject } from './github-project-fixture';

let github: GitHub;
let folder: string;
let home: string;
let pullRequests: PullRequestService;
/**
 * The fixture reads this variable through a callback, so a sign-in can replace the value after the
 * project was created.
 */
let credential: GitHubCommandCredential = { token: null };
let count = 0;
const git = (...args: string[]) => runGit(args, folder);

beforeAll(async () => {
  const project = await createGitHubProject(afterAll, async () => credential);
  ({ github, folder, home } = project);
  pullRequests = createPullRequestService({
    vostrel: project.pullRequests,
    github: project.pullRequests,
  });
  // Stands in for SSH. The loop leaves the last argument, the remote command, in `command`, which
  // then runs locally in the folder of the simulated GitHub. Letters become lowercase and a
  // leading slash of the path is dropped: `git-upload-pack '/Ada/Shop.git'` becomes
  // `git-upload-pack 'ada/shop.git'`.
  const ssh = join(home, 'ssh');
  await writeFile(
    ssh,
    `#!/bin/sh
for command in "$@"; do :; done
cd '${github.folder}' && eval "$(echo "$command" | tr A-Z a-z | sed "s#'/#'#")"
`,
  );
  await chmod(ssh, 0o755);
  vi.stubEnv('GIT_SSH', ssh);
  // Tells git which options the program takes, so that git doesn't have to find out by itself.
  vi.stubEnv('GIT_SSH_VARIANT', 'ssh');
  // Git now expands `gh:ada/shop.git` to the full HTTPS address, which one of the cases below
  // uses.
  await git('config', '--global', 'url.https://github.com/.insteadOf', 'gh:');
});

const TOKEN = 'ghp_ofGhada';

/**
 * These functions don't undo each other's changes. `gh` does nothing and relies on the initial
 * setup, so its cases must come before the others.
 */
const SIGN_INS = {
  gh: () => {},
  'an exported token': async () => {
    await rm(join(home, '.config/gh/hosts.yml'), { force: true });
    await git('config', '--global', 'credential.https://github.com.helper', '');
    vi.stubEnv('GH_TOKEN', TOKEN);
  },
  'the GitHub App alone': async () => {
    // Removes the exported token of the earlier cases, so that `credential` has to provide the
    // sign-in.
    vi.stubEnv('GH_TOKEN', undefined);
    // Makes every connection by SSH fail.
    vi.stubEnv('GIT_SSH', 'false');
    const { id, full_name: fullName } = github.repositories.get('ada/shop') ?? {};
    credential = {
      token: TOKEN,
      managed: true,
      identity: { name: 'Ada', email: 'ada@example.com' },
      repository: { id: String(id), fullName: String(fullName) },
    };
  },
};

/**
 * Takes a new branch from an uncommitted file to a merged pull request, and then leaves the
 * checkout at the merged commit. `meanwhile` runs between creation and merge.
 */
async function createAndMergePullRequest(
  address: string,
  branch: string,
  meanwhile = async () => {},
): Promise<void> {
  await git('remote', 'set-url', 'origin', address);
  await git('switch', '-q', '-c', branch);
  // The file is deliberately left uncommitted: `create` has to commit and push it too.
  await writeFile(join(folder, `${branch}.txt`), 'new');
  const created = await pullRequests.create(folder, {
    title: null,
    body: null,
    commitMessage: null,
    branch,
    baseBranch: 'main',
    allowCreateAfterClosed: false,
    projectId: null,
    conversationId: null,
    conversationTitle: null,
    latestUserText: null,
    model_selection: null,
  });
  expect(created).toMatchObject({ success: true, pr: { state: 'OPEN' } });
  const { number = 0, url = '', headSha } = (created.success && created.pr) || {};
  const link = {
    number,
    url,
    branch,
    base_branch: 'main',
    head_sha: headSha,
    state: 'OPEN',
    updated_at: '',
  };
  await meanwhile();
  const findStartPoint = async () =>
    closedPrStartPoint(
      await findCheckout(folder, folder),
      { metadata: { pull_request: link } },
      pullRequests,
    );
  // While the pull request is open, there is no merged commit from which to continue.
  expect(await findStartPoint()).toBeNull();
  expect(await pullRequests.merge(folder, { number, method: 'squash' })).toMatchObject({
    pr: { state: 'MERGED' },
  });
  const { commit = '' } = (await findStartPoint()) ?? {};
  expect(commit).toBe(await github.read('ada/shop', 'rev-parse', 'main'));
  // The next case branches off from here and thus starts with the merged work. Detaching HEAD
  // leaves the local `main` untouched.
  await git('switch', '-q', '--detach', commit);
  expect(await readFile(join(folder, `${branch}.txt`), 'utf8')).toBe('new');
}

it.runIf(isGhInstalled).each<[address: string, signIn: keyof typeof SIGN_INS]>([
  ['https://ada@github.com/ada/shop.git', 'gh'],
  ['https://github.com/ada/shop/', 'gh'],
  ['http://github.com/ada/shop', 'gh'],
  ['git@GitHub.com:Ada/Shop.git', 'gh'],
  ['gh:ada/shop.git', 'gh'],
  ['https://github.com/ada/shop.git', 'an exported token'],
  ['http://github.com/ada/shop', 'the GitHub App alone'],
  ['git@GitHub.com:Ada/Shop.git', 'the GitHub App alone'],
])(
  'a project with the origin "%s" can create and merge pull requests with %s',
  async (address, signIn) => {
    await SIGN_INS[signIn]();
    // Gives each case its own branch, such as `work-1`, because the earlier ones already have a
    // merged pull request.
    count += 1;
    await createAndMergePullRequest(address, `work-${count}`);
  },
);

it.runIf(isGhInstalled)(
  'a project can create and merge pull requests after its repository was renamed on GitHub',
  async () => {
    // The last case above removed `GH_TOKEN`, so it must be set again.
    await SIGN_INS['an exported token']();
    await github.rename('ada/shop', 'ada/store');
    const earlier = 'https://github.com/ada/shop.git';
    // The origin keeps the old name throughout this run.
    await createAndMergePullRequest(earlier, 'renamed');
    const updateRemote = () =>
      git('remote', 'set-url', 'origin', 'https://github.com/ada/store.git');
    // Here the origin gets the new name between creation and merge, so a pull request created
    // through the old address must still be found and merged.
    await createAndMergePullRequest(earlier, 'told-later', async () => void (await updateRemote()));
  },
);
