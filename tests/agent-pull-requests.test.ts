import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { runGit } from '../base/node/git/run-git-fixture';
import { eventually } from './eventually';
import { findProcesses } from './find-processes';
import { connectApp } from './github/connect-app';
import { GitHub, isGhInstalled } from './github/github';
import { WorkingApplication } from './working-application';

let github: GitHub;
let working: WorkingApplication;

beforeAll(async () => {
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  github = await GitHub.start();
});
afterAll(async () => {
  await working?.stop();
  await github.stop();
  vi.unstubAllEnvs();
});

async function newProject(name: string, more: object = {}) {
  const { path: folder } = await working.call<{ path: string }>(
    'session.createProjectFolder',
    name,
  );
  const { checkout, project_origin } = await working.call(
    'getProjectCheckoutRegistration',
    folder,
    'import',
  );
  const project = await working.ask('POST', '/projects', {
    name,
    checkout,
    project_origin,
    ...more,
  });
  await working.call('registerProjectPath', folder);
  return {
    folder,
    place: { projectId: project.id, projectPath: folder },
    project: project as unknown as WorkingApplication['checkout'],
  };
}

const use = (provider: string, argv: string[], stdin?: string) =>
  `use repository ${JSON.stringify({ provider, argv, stdin })}`;

const COMMIT = 'git add . && git commit -qm Notes && git log -1 --format="by %an, %ae"';

/**
 * A command with which an agent could try to print git's credentials. The password must be redacted, because the output
 * reaches the model and everyone in the chat.
 */
const SHOW_CREDENTIAL = "git remote get-url origin | sed 's/^/url=/' | git credential fill";

const transcriptOf = async (chat: string) =>
  JSON.stringify(await working.ask('GET', `/chat/conversations/${chat}/messages`));

/** Waits until the agent asks for permission for this tool or command, and allows it once. */
async function allow(asked: { toolName: string } | { command: string }): Promise<void> {
  await eventually(async () => expect(await working.question()).toMatchObject(asked));
  await working.allowOnce();
}

/** Lets the agent write notes, push them and run `proposal`, and checks that the transcript contains no credentials. */
async function proposeNotes(chat: string, proposal: string, author: string): Promise<void> {
  await working.submit(
    chat,
    [
      'write notes.md: Drafts are kept.',
      `run ${COMMIT} && git push origin HEAD:notes && ${SHOW_CREDENTIAL}`,
      proposal,
    ].join('\n'),
    'first',
  );
  for (const toolName of ['write_file', 'project_shell', 'repository']) await allow({ toolName });
  await eventually(async () => {
    const transcript = await transcriptOf(chat);
    expect(transcript).toContain('password=[redacted]');
    expect(transcript).toContain(`by ${author}`);
  });
}

const expectNotesIn = (folder: string) =>
  eventually(async () => {
    expect(await readFile(join(folder, 'notes.md'), 'utf8')).toBe('Drafts are kept.\n');
  });

async function onVostrelGit(): Promise<void> {
  const { folder, project } = await newProject('My Shop');
  const chat = await working.newChat('ask_first', undefined, project);
  const create = 'pr create --head notes --base main --title Notes --body-file -'.split(' ');
  await proposeNotes(chat, use('managed', create, ''), 'Host, host@vostrel.localhost');
  const proposed = await eventually(async () => {
    const [pr] = await working.pullRequests(project.id);
    expect(pr).toMatchObject({ title: 'Notes', state: 'open' });
    return pr?.head.sha ?? '';
  });

  const merge = ['pr', 'merge', '1', '--squash', '--match-head-commit', proposed];
  await working.submit(chat, `${use('managed', ['pr', 'view', '1'])}\n${use('managed', merge)}`);
  await allow({ command: merge.join(' ') });
  await eventually(async () => {
    expect(await working.pullRequests(project.id)).toMatchObject([{ merged: true }]);
  });
  await expectNotesIn(folder);
}

/** Calls `end` while `gh` is still waiting for GitHub, and checks that this also ends `gh`. */
async function endWhileGhWaits(chat: string, end: () => Promise<unknown>): Promise<void> {
  const line = ['pr', 'list', '--search', randomUUID()];
  const programs = () => findProcesses(line.join('\0'));
  github.onRequest = (request) => (request === 'POST /graphql' ? new Promise(() => {}) : undefined);
  await working.submit(chat, use('github', line));
  await eventually(async () => expect(await programs()).not.toEqual([]));
  await end();
  await eventually(async () => expect(await programs()).toEqual([]));
  github.onRequest = () => undefined;
}

/**
 * Kills the agent runtime during a command, and checks that the socket from which git gets its credentials is removed.
 */
async function loseRuntimeWhileGitIsSignedIn(chat: string): Promise<void> {
  const note = join(working.application.home, 'socket');
  const find = "env | grep -om1 '/[^ ]*credential.sock'";
  await working.submit(chat, `run git fetch -q; ${find} > ${note}; sleep 1000`);
  await allow({ toolName: 'project_shell' });
  const socket = await eventually(async () => {
    const path = (await readFile(note, 'utf8')).trim();
    expect(existsSync(path)).toBe(true);
    return path;
  });
  process.kill(await working.findRuntimeProcess(), 'SIGKILL');
  await eventually(async () => expect(existsSync(socket)).toBe(false));
  await working.isReady();
}

/** Makes `gh` fail as if it weren't installed, to test that the GitHub App works without it. */
async function hideGh(home: string): Promise<void> {
  await mkdir(join(home, 'programs'), { recursive: true });
  await writeFile(join(home, 'programs/gh'), '#!/bin/sh\nexit 127\n', { mode: 0o755 });
}

/** Checks that the merged pull request can be displayed, and that the chat continues after the merge. */
async function expectMergedIsKnown(chat: string): Promise<void> {
  const path = `/chat/conversations/${chat}/host-operations/execute`;
  await eventually(async () => {
    const shown = await working.ask('POST', path, {
      action_id: randomUUID(),
      operation_name: 'repository.pr.details',
      payload: { number: 1 },
    });
    expect(JSON.stringify(shown)).toContain('Drafts');
  });
  await working.submit(chat, 'write more.md: And sent.');
  await allow({ toolName: 'write_file' });
  await eventually(async () => {
    const file = join(await working.getChatFolder(chat), 'more.md');
    expect(await readFile(file, 'utf8')).toBe('And sent.\n');
  });
}

async function onGitHub(): Promise<void> {
  const { application, page } = working;
  expect(await connectApp(application, page, github)).toMatchObject({ success: true });
  await hideGh(application.home);
  const { place, project } = await newProject('store', { source_provider: 'github' });
  expect(await working.call('syncGitHubRepo', place)).toMatchObject({ success: true });

  const chat = await working.newChat('ask_first', undefined, project);
  const create = 'pr create --head notes --base main --title Notes --body Drafts'.split(' ');
  // Uses an SSH address with capital letters, because remotes may also have such addresses.
  await runGit(['remote', 'set-url', 'origin', 'git@GitHub.com:ada/store'], place.projectPath);
  await proposeNotes(chat, use('github', create), 'ada, 7+ada@users.noreply.github.com');
  await eventually(() => expect(github.pullRequests).toMatchObject([{ title: 'Notes' }]));
  github.checks.push({ name: 'tests', conclusion: 'SUCCESS', isRequired: true });
  const merge = ['pr', 'merge', '1', '--squash'];
  await working.submit(chat, `${use('github', ['pr', 'checks', '1'])}\n${use('github', merge)}`);
  await allow({ command: `gh ${merge.join(' ')}` });
  await eventually(async () => {
    expect(await transcriptOf(chat)).toMatch(/tests\W+t?pass/);
  });
  await expectNotesIn(place.projectPath);
  expect(await github.read('ada/store', 'show', 'main:notes.md')).toBe('Drafts are kept.');

  await expectMergedIsKnown(chat);

  await endWhileGhWaits(chat, () => working.call('sidecar.cancelConversation', chat, ''));

  const tokens = [...github.tokens].filter(([, { isApps }]) => isApps).map(([token]) => token);
  expect(tokens).toHaveLength(1);
  const files = [...(await application.files())].filter(([, text]) => text.includes(`${tokens}`));
  expect(files.map(([path]) => path)).toEqual([]);
  await loseRuntimeWhileGitIsSignedIn(chat);
  await endWhileGhWaits(chat, () => application.kill());
}

it.runIf(isGhInstalled)(
  'an agent opens and merges a pull request, on Vostrel Git and on GitHub',
  async () => {
    // Git has no user name here, as on most new computers.
    const env = { ...github.settings, ...github.network, GIT_CONFIG_NOSYSTEM: '1' };
    working = await WorkingApplication.start(async () => {}, env);
    const { home } = working.application;
    await github.signIn(home, null, join(home, 'config'));
    await onVostrelGit();
    await onGitHub();
  },
);
