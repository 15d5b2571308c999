/*
 * Runs the review actions against a project on a test host, through the same command that the
 * cloud service sends. Both tests share one project, worktree and chat, which are set up once. The
 * first test is a single sequence in which each expectation depends on the commits, pushes and
 * comments before it, so its steps can't be reordered.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  createProjectOnVostrelGit,
  type HostAnswer,
  type ProjectOnVostrelGit,
} from '../host-actions/hosted-chat-fixture';

let hosted: ProjectOnVostrelGit;
let folder: string;
let step: (action: string, payload?: object) => Promise<HostAnswer>;
const inChat = (...args: string[]) => runGit(args, folder);

beforeAll(async () => {
  hosted = await createProjectOnVostrelGit();
  const { run } = hosted.begin();
  folder = (await run('project.ensure_coding_worktree')).git.resolved_project_path;
  const branch = await inChat('branch', '--show-current');
  const bound = { sourceStorageProvider: 'vostrel', managedRemoteUrl: hosted.place.url, branch };
  // `payload` is spread last, so a test can replace the bound provider or URL. The second test
  // relies on this.
  step = (action, payload) => run('github.pr.post_code', { ...bound, action, ...payload });
});
afterAll(() => hosted.close());

/**
 * Commits without pushing, so that a test can check the state in between. The file's content is
 * its own name, so each new name produces a change.
 */
async function commit(name: string): Promise<string> {
  await writeFile(join(folder, name), name);
  await inChat('add', '--all');
  await inChat('commit', '-qm', name);
  return inChat('rev-parse', 'HEAD');
}
const push = () => inChat('push', '-q', 'origin', 'HEAD');
/**
 * Refused actions resolve with an `error` text instead of rejecting, so they are matched like
 * normal answers.
 */
const refusal = (text: string) => ({ error: expect.stringContaining(text) });

it('a code review keeps its findings in a single comment on Vostrel Git', async () => {
  const first = await commit('work.txt');
  expect(await step('open')).toMatchObject(refusal('Commit and push'));
  await push();
  const opened = await step('open');
  expect(opened).toMatchObject({ sha: first, reused: false, repository: hosted.place.repository });
  const { number } = opened;
  expect(hosted.chat.stored.metadata?.pull_request).toMatchObject({ number, state: 'OPEN' });

  const record = (findings: string[], payload = {}) =>
    step('record_findings', { number, reviewedSha: first, findings, ...payload });
  // Empty findings create no comment while none exists. That is why the next call still reports
  // `updated: false`.
  expect(await record([])).toMatchObject({ skipped: true });
  expect(await record(['A name is wrong.'])).toMatchObject({ recorded: true, updated: false });
  // Longer comments are cut off after 55,000 characters. The character 語 takes up three bytes, so the result would be
  // shorter if the limit counted bytes.
  expect(await record(['語'.repeat(60_000)])).toMatchObject({ recorded: true, updated: true });
  const read = await step('read_findings', { number });
  expect(read).toMatchObject({ sha: first, findings: expect.stringContaining('1. 語') });
  expect(String(read.findings)).toHaveLength(55_000);
  const { body } = await hosted.project.ask(hosted.owner, {
    action: 'comments.list',
    number,
  });
  // Two recordings with findings have left one comment, because the second replaced the first.
  expect(body).toHaveLength(1);

  const second = await commit('mended.txt');
  const sync = () => step('sync', { number, previousSha: first });
  expect(await sync()).toMatchObject(refusal('has not been pushed'));
  // Without `previousSha`, findings can be recorded only if the local commit is pushed.
  expect(await record(['Late.'])).toMatchObject(refusal('Commit and push all'));
  await push();
  expect(await sync()).toMatchObject({ number, sha: second });
  // The host's head is now the second commit, but the findings are for the first. Naming the
  // earlier commit in `previousSha` makes the same findings acceptable on the next line.
  expect(await record(['Late.'])).toMatchObject(refusal('The PR head changed'));
  expect(await record(['Late.'], { previousSha: first })).toMatchObject({ updated: true });
  // Unlike at the start, empty findings now rewrite the comment, because one exists.
  expect(await record([], { reviewedSha: second })).toMatchObject({ updated: true });
  expect(await step('read_findings', { number })).toMatchObject({
    findings: expect.stringContaining('are resolved or stale'),
  });
  // The name HEAD is refused as a reviewed commit, although it points to the commit that was just
  // accepted.
  expect(await step('record_findings', { number, reviewedSha: 'HEAD' })).toMatchObject(
    refusal('could not be verified'),
  );
});

// Each case overrides one bound value and expects its own message, so the three checks can be told
// apart.
it('a code review can change pull requests only in the repository that the cloud service has authorized', async () => {
  expect(await step('open', { sourceStorageProvider: 'github' })).toMatchObject(
    refusal('does not match the authorized provider'),
  );
  expect(await step('open', { sourceStorageProvider: 'other' })).toMatchObject(
    refusal('provider is unavailable'),
  );
  expect(await step('open', { managedRemoteUrl: 'https://elsewhere.test/a.git' })).toMatchObject(
    refusal('differs from the authorized'),
  );
});
