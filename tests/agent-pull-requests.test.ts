import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../base/node/git/patient-git-fixture';
import { eventually } from './eventually';
import { WorkingApplication } from './working-application';

/** A project that nobody has connected to anything, after its first backup. */
async function newProject(working: WorkingApplication) {
  const { path: folder } = await working.call<{ path: string }>(
    'session.createProjectFolder',
    'My Shop',
  );
  const { checkout, project_origin } = await working.call(
    'getProjectCheckoutRegistration',
    folder,
    'import',
  );
  const facts = { name: 'My Shop', checkout, project_origin };
  const project = await working.ask('POST', '/projects', facts);
  await working.call('registerProjectPath', folder);
  const place = { projectId: project.id, projectPath: folder };
  expect(await working.call('custodyRequestBackup', place)).toEqual({ success: true });
  await eventually(async () => {
    expect(await runGit(['config', 'vostrel.initialized'], folder)).toBe('true');
  });
  return { folder, project: project as unknown as WorkingApplication['checkout'] };
}

const use = (provider: string, argv: string[], stdin?: string) =>
  `use repository ${JSON.stringify({ provider, argv, stdin })}`;

const COMMIT = 'git add . && git -c user.name=Ada -c user.email=ada@x commit -qm Notes';

it('an agent proposes its work on Vostrel Git and merges it', async () => {
  const working = await WorkingApplication.start();
  onTestFinished(() => working.stop());
  const { folder, project } = await newProject(working);
  const chat = await working.newChat('ask_first', undefined, project);
  const say = (...lines: string[]) => working.submit(chat, lines.join('\n'), lines.at(-1));

  const create = 'pr create --head notes --base main --title Notes --body-file -'.split(' ');
  await say(
    'write notes.md: Drafts are kept.',
    `run ${COMMIT} && git push origin HEAD:notes`,
    use('managed', create, ''),
  );
  for (const tool of ['write_file', 'project_shell', 'repository']) {
    expect(await working.question()).toMatchObject({ toolName: tool });
    await working.allowOnce();
  }
  const proposed = await eventually(async () => {
    const [pr] = await working.pullRequests(project.id);
    expect(pr).toMatchObject({ title: 'Notes', state: 'open' });
    return pr?.head.sha ?? '';
  });

  // To look takes no question; to merge does, and the user sees the whole line.
  const merge = ['pr', 'merge', '1', '--squash', '--match-head-commit', proposed];
  await say(use('managed', ['pr', 'view', '1']), use('managed', merge));
  expect(await working.question()).toMatchObject({ command: merge.join(' ') });
  await working.allowOnce();
  await eventually(async () => {
    expect(await working.pullRequests(project.id)).toMatchObject([{ merged: true }]);
  });
  const certificate = join(working.application.home, '.vostrel', 'vostrel-git.pem');
  const env = { ...process.env, GIT_SSL_CAINFO: certificate };
  await runGit(['fetch', 'origin'], folder, { env });
  expect(await runGit(['show', 'origin/main:notes.md'], folder)).toBe('Drafts are kept.');
}, 300_000);
