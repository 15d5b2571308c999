/*
 * Checks that the user's project folder is updated when an agent merges a pull request with `gh`,
 * and what the agent is told about it. The tests share one GitHub project and run commands in the
 * worktree `chat`, so pull request numbers continue from test to test and the order matters.
 * `propose` commits and opens a pull request, `merge` runs the command through the function under
 * test, and `isHome` looks for the merged file in the project folder. Without `gh` everything is
 * skipped.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { runProgram } from '../../../../../base/node/run-program';
import { isGhInstalled } from '../../../../../tests/github/github';
import { commitFile } from '../project-fixture';
import { createGitHubProject } from '../pull-requests/github/github-project-fixture';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { runAgentCommandAndPullIfMerged } from './agent-merge';

let project: Awaited<ReturnType<typeof createGitHubProject>>;
/**
 * The helpers read this when they are called, so the last test can send them to another worktree
 * by assigning it.
 */
let chat: string;

beforeAll(async () => {
  if (!isGhInstalled) return;
  project = await createGitHubProject(afterAll);
  chat = join(project.folder, '..', 'chat');
  // Detached, because git doesn't check out one branch in two worktrees. `propose` creates the
  // branches here later.
  await runGit(['worktree', 'add', '-q', '--detach', chat], project.folder);
});

/** Runs `gh` as the agent's tool does: with the name of the repository in an environment variable. */
async function gh(...argv: string[]): Promise<ToolResult> {
  const env = { ...process.env, GH_REPO: 'ada/shop' };
  const { code, stdout, stderr } = await runProgram('gh', argv, { cwd: chat, env });
  const said = { stdout: stdout.toString(), stderr, exit_code: code };
  // A command that fails is still `completed`; its failure shows in `exit_code` and `success`.
  const content = JSON.stringify({ ...said, invocation_status: 'completed' });
  const repository = { success: code === 0, content, error: '' };
  return { toolCallId: '', outcome: { $case: 'repository', repository } };
}

/** Runs `gh pr merge`, and returns the error output that the agent reads. */
async function merge(...words: string[]): Promise<string> {
  const argv = ['pr', 'merge', ...words];
  const args = { provider: 'github', argv };
  // The command is passed as a function, so the function under test decides when it runs. `args`
  // has to describe the same words.
  const result = await runAgentCommandAndPullIfMerged(
    chat,
    args,
    () => gh(...argv),
    project.pullRequests,
  );
  if (result.outcome?.$case !== 'repository') throw new Error('No answer.');
  return JSON.parse(result.outcome.repository.content).stderr;
}

/** Creates a commit on a new branch in the chat's worktree, and opens a pull request for this branch. */
async function propose(branch: string): Promise<void> {
  // Worktrees share their remote branches, so fetching in the project folder also lets `chat`
  // start from the latest merge.
  await runGit(['fetch', '-q'], project.folder);
  await runGit(['switch', '-q', '--no-track', '-c', branch, 'origin/main'], chat);
  await commitFile(chat, `${branch}.txt`, 'new');
  await openPr(branch);
}
async function openPr(branch: string): Promise<void> {
  await runGit(['push', '-q', 'origin', branch], chat);
  await gh('pr', 'create', '--head', branch, '--base', 'main', '--title', branch, '--body', '');
}
const isHome = (branch: string) => existsSync(join(project.folder, `${branch}.txt`));

// The numbers 3 and 4 rely on one pull request per earlier row, so a new row belongs at the end.
// The body `7` in the first row must not be mistaken for a pull request number.
it.runIf(isGhInstalled).each<[string, string[], string]>([
  ['own', ['--squash', '--body', '7'], ''],
  ['named', ['-s', 'named'], ''],
  ['numbered', ['-sR', 'ada/shop', '3'], ''],
  ['deleted', ['--squash', '--delete-branch'], 'PR #4 is merged.'],
])(
  'the project folder is updated after an agent has merged the %s branch with the options %j',
  async (branch, words, told) => {
    await propose(branch);
    const said = await merge(...words);
    expect(isHome(branch)).toBe(true);
    expect(said.split('\n').at(-1)).toBe(told);
  },
);

it.runIf(isGhInstalled)(
  "an agent is told that its merge succeeded even if GitHub's response was lost",
  async () => {
    await propose('lost');
    const { github } = project;
    // Replaces the first response after the merge with a 502, then resets itself so that later
    // requests get their real answers.
    github.afterRequest = () => {
      if (!github.pullRequests.at(-1)?.merge) return undefined;
      github.afterRequest = () => undefined;
      return new Response('', { status: 502 });
    };
    expect(await merge('--squash')).toMatch(/\nPR #\d+ is merged\.$/);
    expect(isHome('lost')).toBe(true);
  },
);

it.runIf(isGhInstalled)(
  "an agent is told which of the user's changed files its merge has replaced",
  async () => {
    await writeFile(join(project.folder, 'a.txt'), 'begun');
    chat = join(project.folder, '..', 'later');
    // `--no-checkout` leaves the worktree without files until `copyCheckoutState` has run.
    const make = ['worktree', 'add', '-q', '--no-checkout', '-b', 'later', chat];
    await runGit(make, project.folder);
    await copyCheckoutState(project.folder, chat);
    await commitFile(chat, 'a.txt', 'done');
    await openPr('later');
    // The user's `a.txt` held `begun` and the merge brought `done`, so the agent has to be told
    // about the replaced text.
    expect(await merge('--squash')).toContain('your uncommitted changes in a.txt. Run git restore');
  },
);
