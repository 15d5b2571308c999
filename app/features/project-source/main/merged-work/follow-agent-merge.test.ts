/*
 * Merges pull requests with the `gh` program as an agent would, through `followAgentMerge`, and
 * checks that the merged file reaches the project's own folder and what the agent is told. A test
 * commits to a branch in the `chat` worktree, pushes it, opens a pull request and merges it. The
 * tests share one project and one `chat` variable, so pull request numbers depend on the order of
 * the tests. Without `gh`, the tests are skipped.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { runGit } from '../../../../../base/node/git/patient-git-fixture';
import { runProgram } from '../../../../../base/node/run-program';
import { hasGh } from '../../../../../tests/github/github';
import { commitFile } from '../project-fixture';
import { openGitHubProject } from '../pull-requests/github/github-project-fixture';
import { takeOverState } from '../workspace/worktrees/take-over-state';
import { followAgentMerge } from './follow-agent-merge';

let project: Awaited<ReturnType<typeof openGitHubProject>>;
let chat: string;

beforeAll(async () => {
  if (!hasGh) return;
  project = await openGitHubProject(afterAll);
  chat = join(project.folder, '..', 'chat');
  // Without `--detach`, git would create a branch named after the folder. `propose` creates the
  // branches instead.
  await runGit(['worktree', 'add', '-q', '--detach', chat], project.folder);
});

/** As the agent's tool does, which names the repository in the environment. */
async function gh(...argv: string[]): Promise<ToolResult> {
  const env = { ...process.env, GH_REPO: 'ada/shop' };
  const { code, stdout, stderr } = await runProgram('gh', argv, { cwd: chat, env });
  const said = { stdout: stdout.toString(), stderr, exit_code: code };
  // `merge` parses this JSON again to read `stderr`.
  const content = JSON.stringify({ ...said, invocation_status: 'completed' });
  const repository = { success: code === 0, content, error: '' };
  return { toolCallId: '', outcome: { $case: 'repository', repository } };
}

/** Answers what the agent reads beside the command's own output. */
async function merge(...words: string[]): Promise<string> {
  const argv = ['pr', 'merge', ...words];
  const args = { provider: 'github', argv };
  const result = await followAgentMerge(chat, args, () => gh(...argv), project.pullRequests);
  if (result.outcome?.$case !== 'repository') throw new Error('No answer.');
  return JSON.parse(result.outcome.repository.content).stderr;
}

/** The chat works on a branch of its own, which an agent has proposed. */
async function propose(branch: string): Promise<void> {
  // Worktrees share their remote-tracking branches, so this also updates `origin/main` for the
  // chat. Otherwise, the new branch would start without the pull requests merged earlier.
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

// The rows must keep their order: `numbered` comes third, so its pull request is 3. In the first
// row, 7 is the text of `--body`, not a pull request number.
it.runIf(hasGh).each<[string, string[], string]>([
  ['own', ['--squash', '--body', '7'], ''],
  ['named', ['-s', 'named'], ''],
  ['numbered', ['-sR', 'ada/shop', '3'], ''],
  // Git can't switch to a branch that the project's own folder has.
  ['deleted', ['--squash', '--delete-branch'], 'PR #4 is merged.'],
])('brings home the %s branch that an agent merges by %j', async (branch, words, told) => {
  await propose(branch);
  const said = await merge(...words);
  expect(isHome(branch)).toBe(true);
  // The last item is empty if the output is empty or ends with a line break, so an empty `told`
  // means that no sentence was added at the end.
  expect(said.split('\n').at(-1)).toBe(told);
});

it.runIf(hasGh)('tells the agent of a merge whose answer was lost', async () => {
  await propose('lost');
  const { github } = project;
  github.afterRequest = () => {
    if (!github.pullRequests.at(-1)?.merge) return undefined;
    // Replaces itself first, so that only one answer is lost, after the merge was recorded.
    github.afterRequest = () => undefined;
    return new Response('', { status: 502 });
  };
  expect(await merge('--squash')).toMatch(/\nPR #\d+ is merged\.$/);
  expect(isHome('lost')).toBe(true);
});

it.runIf(hasGh)('tells the agent what a merge has replaced in the folder', async () => {
  await writeFile(join(project.folder, 'a.txt'), 'begun');
  // `gh` and `merge` read this variable, so they now run in the new worktree.
  chat = join(project.folder, '..', 'later');
  const make = ['worktree', 'add', '-q', '--no-checkout', '-b', 'later', chat];
  await runGit(make, project.folder);
  await takeOverState(project.folder, chat);
  await commitFile(chat, 'a.txt', 'done');
  await openPr('later');
  expect(await merge('--squash')).toContain('what you had begun in a.txt; git restore');
});
