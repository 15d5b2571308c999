/*
 * Runs review checkpoints against a fake GitHub and a real git repository in a temporary home
 * folder. The setup pushes `main` and switches to a new branch `work`; the tests then call `step`
 * with an action and check the result or the refusal. The repository, the fake server and the pull
 * request are shared by all tests here, so their order matters: the first test opens the pull
 * request that the second one reads.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it as test, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/patient-git-fixture';
import { GitHub, hasGh } from '../../../../../tests/github/github';
import type { PullRequest } from '../../../../../tests/github/pull-requests';
import { createGitHubCommands } from '../custody/github/github-commands';
import { commitFile, makeFolder, setGitIdentity } from '../project-fixture';
import type { PullRequests } from '../workspace/observation/pull-requests';
import type { Checkpoint, CheckpointResult } from './checkpoint';
import { runGitHubCheckpoint } from './github-checkpoint';

/**
 * Tests declared with this `it` are skipped on computers where `hasGh` is false.
 */
const it = test.runIf(hasGh);

let github: GitHub;
let folder: string;
let pr: PullRequest;
const git = (...args: string[]) => runGit(args, folder);
const head = () => git('rev-parse', 'HEAD');

beforeAll(async () => {
  github = await GitHub.start();
  const home = await makeFolder(afterAll);
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  // Stubbing with undefined removes a variable. Otherwise a token or configuration from the
  // developer's own environment could be used in place of the sign-in made below.
  for (const name of ['GH_TOKEN', 'GITHUB_TOKEN', 'GH_CONFIG_DIR', 'GIT_SSL_CAINFO']) {
    vi.stubEnv(name, undefined);
  }
  // Has to happen before the sign-in and the first git command, so that neither touches the real
  // home folder.
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'));
  await github.signIn(home);
  await github.createRepository('ada/shop');
  folder = join(home, 'shop');
  await runGit(['init', '-qb', 'main', folder], home);
  await setGitIdentity(folder);
  await commitFile(folder, 'a.txt', 'one');
  await git('remote', 'add', 'origin', 'https://github.com/ada/shop.git');
  await git('push', '-q', 'origin', 'main');
  // The new branch starts at the commit of `main` and exists only locally until a test pushes it.
  await git('switch', '-qc', 'work');
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await github.stop();
});

/** As if GitHub's own road had opened it. */
const create: PullRequests['create'] = async (_checkout, { branch, baseBranch, draft = false }) => {
  const [author] = github.users;
  if (!author) throw new Error('Nobody is there.');
  // The same object goes into the shared variable and into the fake server's list, so that the
  // tests can read the comments which the server stores on it.
  pr = {
    ...{ repository: 'ada/shop', number: 7, title: 'Work', body: '', state: 'open' },
    ...{ head: branch, base: baseBranch, draft, author, comments: [] },
  };
  github.pullRequests.push(pr);
  return { success: true, pr: { number: 7, url: 'u', state: 'OPEN' }, existing: false };
};

/**
 * Supplies a complete checkpoint, so that a test names only what it changes. `change` is spread
 * last and therefore wins over the defaults.
 */
const step = (action: string, change: Partial<Checkpoint> = {}): Promise<CheckpointResult> => {
  const commands = createGitHubCommands({ commandCredential: async () => ({ token: null }) });
  const checkpoint: Checkpoint = {
    ...{ action, branch: 'work', baseBranch: 'main', number: 7, findings: [] },
    ...{ reviewedSha: '', previousSha: null, commitMessage: null, projectId: null },
    ...{ allowCreateAfterClosed: false, conversationId: 'c', conversationTitle: null },
    ...{ latestUserText: null, model_selection: null, ...change },
  };
  return runGitHubCheckpoint(folder, checkpoint, { commands, create });
};

it('keeps the findings of a review in one comment on GitHub', async () => {
  await commitFile(folder, 'work.txt', 'work');
  const first = await head();
  // The commit exists only locally. The same step succeeds after the push below.
  await expect(step('open')).rejects.toThrow('Commit and push all branch changes');
  await git('push', '-q', 'origin', 'work');
  expect(await step('open')).toEqual({
    ...{ number: 7, url: 'u', sha: first, reused: false, metadataUpdated: false },
  });

  // By default, the findings belong to the first commit. This matters further down, once the
  // branch has moved on.
  const record = (findings: string[], change: Partial<Checkpoint> = {}) =>
    step('record_findings', { findings, reviewedSha: first, ...change });
  // Without findings and without an earlier review, there is nothing to write, so no comment is
  // created. The next call creates it, and later ones update it.
  expect(await record([])).toMatchObject({ skipped: true });
  expect(await record(['A name is wrong.'])).toMatchObject({ recorded: true, updated: false });
  // More than fits, in a script whose letters take three bytes each.
  expect(await record(['語'.repeat(60_000)])).toMatchObject({ recorded: true, updated: true });
  expect(pr.comments).toHaveLength(1);
  const [{ body = '' } = {}] = pr.comments;
  // The 60,000 letters take 180,000 bytes, far above the limit of 65,536, so the text has to be
  // cut. The size is measured on the encoded JSON, not in characters. The lower bound makes sure
  // that no more is cut than needed.
  expect(Buffer.byteLength(JSON.stringify({ body }))).toBeGreaterThan(65_000);
  expect(Buffer.byteLength(JSON.stringify({ body }))).toBeLessThanOrEqual(65_536);
  expect(await step('read_findings')).toMatchObject({ sha: first, findings: body });

  // An empty file that git doesn't track yet is enough to make the sync refuse.
  await writeFile(join(folder, 'mended.txt'), '');
  await expect(step('sync')).rejects.toThrow('Commit and push all branch changes');
  await commitFile(folder, 'mended.txt', 'mended');
  const second = await head();
  await git('push', '-q', 'origin', 'work');
  // `previousSha` is the head that was reviewed before. The sync passes because the pushed head
  // has moved from the first commit to the second; the next line names the second as previous, so
  // nothing new has arrived.
  expect(await step('sync', { previousSha: first })).toMatchObject({ number: 7, sha: second });
  await expect(step('sync', { previousSha: second })).rejects.toThrow('has not been pushed');
  // `reviewedSha` is still the first commit while the head is the second. That is refused unless
  // `previousSha` names the first commit too, and even then only real findings are accepted, not
  // an empty list.
  await expect(record(['Late.'])).rejects.toThrow('The PR head changed');
  await expect(record([], { previousSha: first })).rejects.toThrow('earlier reviewed PR head');
  expect(await record(['Late.'], { previousSha: first })).toMatchObject({ updated: true });
  // The comment names the head at the time of recording, although the findings were made on the
  // first commit.
  expect(pr.comments[0]?.body).toContain(`Remote branch when recorded: ${second}`);
});

it('says what no longer fits together', async () => {
  // Each call departs in one value from the pull request opened by the test above: the base, the
  // branch or the number.
  await expect(step('read_findings', { baseBranch: 'next' })).rejects.toThrow('no longer matches');
  await expect(step('read_findings', { branch: 'other' })).rejects.toThrow('not the conversation');
  await expect(step('read_findings', { number: null })).rejects.toThrow('PR number is required.');
  // Comes last because it changes the shared repository: from here on, `origin` no longer points
  // to GitHub.
  await git('remote', 'set-url', 'origin', 'https://elsewhere.test/ada/shop.git');
  await expect(step('read_findings')).rejects.toThrow('A GitHub origin is required.');
});
