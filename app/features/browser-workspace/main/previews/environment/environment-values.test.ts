/*
 * Follows requested environment values through the whole browser workspace service, with a real
 * git project, a worktree and preview processes. A test requests values as the agent's tool call
 * does, answers as the user would, and then checks files, messages to the window or the output of
 * a preview. The helpers share `service`, `worktree` and `sentChanges`: `beforeEach` creates them,
 * `start` replaces the service, and some tests point `worktree` to another folder. A restart is
 * simulated by calling `start` again, since the data folder stays the same.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import {
  isCollaboratorWorktree,
  markWorktreeAsCreatedForCollaborator,
} from '../../../../../../base/node/git';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { blockOtherUsersFromNodeServers } from '../../../../../../base/node/visitor-guard';
import { eventually } from '../../../../../../tests/eventually';
import { createFakeDesktopShell } from '../../../../../shell/fake';
import type { DisplayedEnvRequest, EnvRequestChange } from '../../../contract/env-requests';
import { BrowserWorkspaceService } from '../../browser-workspace-service';

const KEY = { name: 'KEY', secret: true };
const PORT = { name: 'PORT', secret: false };

let folder: string;
let project: string;
let worktree: string;
let service: BrowserWorkspaceService;
let sentChanges: EnvRequestChange[];

/**
 * Also clears the recorded changes, so a test only sees those of the current service. An earlier
 * service should be disposed first if its data is edited or its processes matter.
 */
function start(): void {
  sentChanges = [];
  const { images, sessions, dialogs } = createFakeDesktopShell();
  service = new BrowserWorkspaceService({
    userDataPath: join(folder, 'data'),
    images,
    sessions,
    dialogs,
    mainWindow: () => undefined,
    // Records only changes of environment requests and ignores other messages to the window.
    send: (channel, ...args) => {
      if (channel.name === 'browserWorkspace:envRequestChanged') sentChanges.push(args[0] as never);
    },
    readPageTools: async () => '',
    // Matches the folder `shop-worktrees`, so the worktrees count as made for a chat and the
    // project folder doesn't.
    isMadeForConversation: (place) => place.includes('worktrees'),
  });
}

beforeEach(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'environment-')));
  project = join(folder, 'shop');
  worktree = join(folder, 'shop-worktrees', 'one');
  mkdirSync(project);
  // The rule is committed below, so new worktrees contain it too. Without it, values couldn't be
  // saved, because git wouldn't ignore `.env`.
  writeFileSync(join(project, '.gitignore'), '.env\n');
  const git = (...args: string[]) => runGit(args, project);
  await git('init', '-q');
  await git('add', '.');
  // A new worktree needs a commit to start from. The name and email are passed here so that the
  // test doesn't depend on the user's git configuration.
  await git('-c', 'user.name=a', '-c', 'user.email=a@example.com', 'commit', '-qm', 'Begin');
  await git('worktree', 'add', '-q', worktree, '-b', 'one');
  start();
});
afterEach(async () => {
  // Stops the service before its folder is deleted.
  await service.dispose();
  rmSync(folder, { recursive: true });
});

/**
 * Sends the request through the service's tools and returns the tool's result, which can also be a
 * refusal. The default folder is evaluated at each call, so it follows changes to `worktree`.
 */
async function requestValues(
  vars: object[],
  path = '.env',
  conversation_id = 'chat',
  place = worktree,
) {
  const args = { conversation_id, env_file_path: path, vars };
  const call = ToolRequest.fromJSON({ toolCallId: 't', request_env_values: args });
  const result = await service.tools.execute(call, place, new AbortController().signal);
  const { outcome } = result ?? {};
  if (outcome?.$case !== 'requestEnvValues') throw new Error('It was not answered.');
  return outcome.requestEnvValues;
}
/**
 * Throws if no request is open, so it also serves as a check that one has survived.
 */
const getCard = async (): Promise<DisplayedEnvRequest> => {
  const request = await service.previews.environment.getPendingEnvRequest('chat');
  if (!request) throw new Error('There is no card.');
  return request;
};
const submitAnswer = async (
  values: Record<string, string>,
  more: { skipped?: string[]; kept?: string[] } = {},
) => {
  // Answers the request that is open now. A test that needs to answer an older one has to pass the
  // ID itself.
  const { requestId } = await getCard();
  const rest = { skipped: [], ...more };
  return service.previews.environment.submitPendingEnvRequest({
    conversationId: 'chat',
    requestId,
    values,
    ...rest,
  });
};
const contentOf = (...path: string[]) => readFileSync(join(...path, '.env'), 'utf8');

describe('environment values that an agent has requested', () => {
  it('are saved in the worktree and the project folder, but never sent to the window', async () => {
    // Only the project folder has a value for PORT. The worktree has no environment file yet.
    writeFileSync(join(project, '.env'), '# mine\nPORT=1\n');
    expect(await requestValues([KEY, PORT, { name: 'MORE' }])).toMatchObject({ success: true });
    // Waits, because the tool answers before the files have been read for the card.
    await eventually(() =>
      expect(sentChanges.at(-1)?.request?.vars.map((one) => one.isKnown)).toEqual([
        false,
        true,
        false,
      ]),
    );
    // OTHER wasn't requested, so it must be missing from the result and from both files.
    expect(
      await submitAnswer({ KEY: 'a b', OTHER: 'x' }, { skipped: ['MORE'], kept: ['PORT'] }),
    ).toEqual({
      success: true,
      written: ['KEY', 'PORT'],
      skipped: ['MORE'],
    });
    // The value is quoted because of the space. The worktree gets just the entered and kept
    // values, while the project file keeps its comment and its existing line.
    expect(contentOf(worktree)).toBe('KEY="a b"\nPORT=1\n');
    expect(contentOf(project)).toBe('# mine\nPORT=1\nKEY="a b"\n');
    await eventually(() =>
      expect(sentChanges.at(-1)).toEqual({ conversationId: 'chat', request: null }),
    );

    // Simulates a restart of the application before the agent has received the answer.
    start();
    const resumption = await service.previews.environment.getPendingEnvResumption('chat');
    expect(resumption).toMatchObject({ written: ['KEY', 'PORT'], skipped: ['MORE'] });
    // The agent learns which variables were written, but not their values.
    expect(JSON.stringify(resumption)).not.toContain('a b');
    const acknowledge = () =>
      service.previews.environment.acknowledgePendingEnvResumption(String(resumption?.requestId));
    // The first call removes the resumption, so the second one finds nothing.
    expect([await acknowledge(), await acknowledge()]).toEqual([true, false]);
    expect(readFileSync(join(folder, 'data/browser-workspaces/state.json'), 'utf8')).not.toContain(
      'a b',
    );
  });

  it('are deleted from temporary files at the next start if a write was interrupted', async () => {
    await requestValues([KEY]);
    await submitAnswer({ KEY: 'first' });
    // Leaves a request open, because the cleanup at the start looks for temporary files next to
    // the files of open requests.
    await requestValues([KEY]);
    await service.dispose();
    // Imitates the files that an interrupted write leaves in both folders.
    const left = [worktree, project].map((place) => join(place, '.env.tmp-99999999-1-a'));
    for (const path of left) writeFileSync(path, 'KEY=second');
    for (const place of [worktree, project]) {
      // The project's `.gitignore` only lists `.env`. The first answer has added the local rule
      // that hides temporary files from git.
      expect(await runGit(['status', '--porcelain'], place)).toBe('');
    }
    start();
    await eventually(() => expect(left.filter((path) => existsSync(path))).toEqual([]));
  });

  it("are saved only after collaborators have lost access to the worktree's files", async () => {
    await markWorktreeAsCreatedForCollaborator(worktree);
    await requestValues([KEY]);
    await submitAnswer({ KEY: 'secret' });
    // The mark must be gone once the values are in the file, because it would give collaborators
    // access to them.
    expect(await isCollaboratorWorktree(worktree)).toBe(false);
  });

  it('leave the environment file unchanged if they are invalid', async () => {
    await requestValues([KEY]);
    // A refused answer leaves the request open, so the next attempts can answer the same card.
    expect(await submitAnswer({ KEY: 'a\nb' })).toMatchObject({
      success: false,
      code: 'secret_value_multiline',
      error: 'KEY contains a line break. Use a single-line or base64-encoded value.',
    });
    // This is one character above the limit of 8192.
    expect(await submitAnswer({ KEY: 'x'.repeat(8193) })).toMatchObject({
      code: 'secret_value_too_large',
    });
    // Neither folder has a value for KEY, so there is nothing to keep.
    expect(await submitAnswer({}, { kept: ['KEY'] })).toMatchObject({ code: 'env_value_gone' });
    expect(existsSync(join(worktree, '.env'))).toBe(false);

    // The name is allowed, but the rule `.env` in `.gitignore` doesn't match it.
    await requestValues([KEY], '.env.shared');
    expect(await submitAnswer({ KEY: 'x' })).toMatchObject({ code: 'env_file_not_ignored' });
    // A request for a missing folder is accepted, and the error appears only when the user
    // submits.
    await requestValues([KEY], 'gone/.env');
    expect(await submitAnswer({ KEY: 'x' })).toMatchObject({ code: 'ENOENT' });
    expect((await getCard()).envFilePath).toBe('gone/.env');
  });

  it('are saved even if the agent sends another request in the meantime', async () => {
    await requestValues([KEY]);
    const { requestId } = await getCard();
    const { environment } = service.previews;
    const values = { KEY: 'x' };
    const saving = environment.submitPendingEnvRequest({
      conversationId: 'chat',
      requestId,
      values,
      skipped: [],
    });
    // The file appears before the submission is complete, so the next request can arrive while the
    // first answer is still being processed.
    await eventually(() => expect(existsSync(join(worktree, '.env'))).toBe(true));
    await requestValues([PORT]);
    expect(await saving).toMatchObject({ success: true });
    // The first answer must not close the newer request.
    expect((await getCard()).vars).toMatchObject([PORT]);
    // The old ID is refused now, although its values were accepted before.
    expect(
      await environment.submitPendingEnvRequest({
        conversationId: 'chat',
        requestId,
        values,
        skipped: [],
      }),
    ).toMatchObject({ success: false, code: 'request_id_mismatch' });
    const dismissal = { conversationId: 'chat', requestId: (await getCard()).requestId };
    // A dismissal reports all variables of the request as skipped.
    expect(await environment.dismissPendingEnvRequest(dismissal)).toMatchObject({
      skipped: ['PORT'],
    });
  });

  it('are requested again when an archived chat is opened', async () => {
    await requestValues([KEY]);
    await service.restConversation('chat');
    // The request itself caused the first change, and archiving the chat causes the second one.
    await eventually(() => expect(sentChanges).toHaveLength(2));
    expect(await service.previews.environment.listWaiting()).toEqual([]);
    // Opening the chat again brings its request back, which is the third change.
    await service.conversations.resolveForConversation({
      conversationId: 'chat',
      projectPath: worktree,
    });
    await eventually(() => expect(sentChanges).toHaveLength(3));
    expect(await service.previews.environment.listWaiting()).toEqual([
      { conversationId: 'chat', projectPath: worktree },
    ]);
  });

  it('can still be entered after the chat has moved to another folder of the same project', async () => {
    await requestValues([KEY]);
    await service.conversations.bindConversationProjectPath('chat', project);
    // The folder for which the values were requested no longer exists, and the service is
    // restarted. The request must still be found, because it belongs to the chat and not to the
    // folder.
    rmSync(worktree, { recursive: true });
    await service.dispose();
    start();
    expect((await getCard()).vars).toMatchObject([KEY]);

    // In contrast to the move above, a move to a different project discards the request.
    await service.conversations.rebindConversationToProject({
      conversationId: 'chat',
      projectPath: join(folder, 'another'),
      expectedBoundProjectPath: project,
    });
    expect(await service.previews.environment.getPendingEnvRequest('chat')).toBeNull();
  });
});

it('request_env_values refuses requests without valid variables or with too many', async () => {
  expect(await requestValues([{ name: 'a-b' }])).toMatchObject({
    status: 'invalid',
    error: { code: 'invalid_env_request' },
  });
  // These are 65 copies of one variable. They are refused because the limit of 64 applies before
  // duplicates are removed.
  const many = Array.from({ length: 65 }, () => KEY);
  expect(await requestValues(many)).toMatchObject({ error: { code: 'env_request_too_large' } });
  // The first of two variables with the same name wins, so KEY stays secret.
  expect(await requestValues([KEY, { ...KEY, secret: false }])).toMatchObject({ success: true });
  expect((await getCard()).vars).toMatchObject([KEY]);
});

describe('a preview with environment values', () => {
  // The command prints the environment file and exits with code 1. The preview therefore fails at
  // once, and the end of its log shows what was removed. This is a function because `worktree` is
  // assigned anew for each test.
  const recipe = () => ({
    version: 1,
    cwd: worktree,
    command: process.execPath,
    args: ['-e', 'console.log("key", require("fs").readFileSync(".env", "utf8")); process.exit(1)'],
    expectedUrl: 'http://127.0.0.1:1/',
    readinessCheck: { type: 'http' as const },
  });
  const workspaceId = async () =>
    (
      await service.conversations.resolveForConversation({
        conversationId: 'chat',
        projectPath: worktree,
      })
    ).workspaceId;

  it('removes the values from its output, also after a restart of the application', async () => {
    await requestValues([KEY]);
    await submitAnswer({ KEY: 'hidden-1' });
    // A later request for the same file must not remove the variable names of earlier requests.
    await requestValues([{ name: 'SECOND', secret: true }]);
    await submitAnswer({ SECOND: 'hidden-2' });
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    // Runs the preview before and after a restart. In the second run, the service has to find the
    // secrets again from the saved names and the file.
    for (const isRestarted of [false, true]) {
      if (isRestarted) {
        await service.dispose();
        start();
      }
      const state = await service.previews.runPreview(id);
      expect(state.previewRuntime).toMatchObject({
        phase: 'failed',
        lastExitCode: 1,
        logsTail: ['key KEY=[REDACTED]', 'SECOND=[REDACTED]'],
      });
    }
  });

  it('removes the values from the output of every chat that works in the same folder', async () => {
    const conversations = { conversationId: 'other', projectPath: project };
    // This chat works directly in the project folder and never enters values itself. They reach
    // its folder because answers are also saved in the project.
    const { workspaceId: other } =
      await service.conversations.resolveForConversation(conversations);
    await service.previews.updatePreviewConfig(other, { ...recipe(), cwd: project });
    const names = Array.from({ length: 60 }, (_, place) => `KEY_${place}`);
    await requestValues(names.map((name) => ({ name, secret: true })));
    const values = Object.fromEntries(names.map((name) => [name, `hidden-${name}`]));
    expect(await submitAnswer(values)).toMatchObject({ success: true });
    // Removing the chat in which the values were entered must not end their protection, because
    // they are still in the project's file.
    await service.teardownConversation('chat');
    const { previewRuntime } = await service.previews.runPreview(other);
    // Expects one line per variable, so the output wasn't just dropped.
    expect(previewRuntime.logsTail).toHaveLength(60);
    expect(previewRuntime.logsTail.join('\n')).not.toContain('hidden');
  });

  // The first text completes the test's name and also decides whether the new folder is marked:
  // the empty one is falsy. The second text is the expected output.
  it.each([
    ['', 'KEY=[REDACTED]'],
    [', unless it was created for a collaborator', 'nothing'],
  ])(
    "copies the values to the chat's new folder, unless the folder was created for a collaborator",
    async (forGuest, printed) => {
      await requestValues([KEY]);
      await submitAnswer({ KEY: 'hidden' });
      // MINE was never entered by the user, so it must not appear in the new folder.
      writeFileSync(join(project, '.env'), 'KEY=hidden\nMINE=1\n');
      const script = `const fs = require('fs');
      console.log(fs.existsSync('.env') ? fs.readFileSync('.env', 'utf8') : 'nothing');
      process.exit(1);`;
      const config = { ...recipe(), args: ['-e', script] };
      await service.previews.updatePreviewConfig(await workspaceId(), config);
      const next = join(folder, 'shop-worktrees', 'two');
      await runGit(['worktree', 'remove', '--force', worktree], project);
      // The new worktree contains only committed files, so it starts without `.env`.
      await runGit(['worktree', 'add', '-q', next, '-b', 'two'], project);
      if (forGuest) await markWorktreeAsCreatedForCollaborator(next);
      await service.conversations.bindConversationProjectPath('chat', next);
      // `recipe` and `workspaceId` read this variable, so they use the new folder from here on.
      worktree = next;
      const { previewRuntime } = await service.previews.runPreview(await workspaceId());
      expect(previewRuntime.logsTail).toEqual([printed]);
    },
  );

  it('uses values that were saved before the project folder was renamed', async () => {
    await requestValues([KEY], '.env', 'chat', project);
    await submitAnswer({ KEY: 'hidden' });
    const renamed = join(folder, 'store');
    // The file moves along with the folder, so the path saved with the entered values is out of
    // date.
    renameSync(project, renamed);
    await service.conversations.bindConversationProjectPath('chat', renamed);
    worktree = renamed;
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    const { previewRuntime } = await service.previews.runPreview(id);
    expect(previewRuntime.logsTail).toEqual(['key KEY=[REDACTED]']);
  });

  it('receives the values exactly as the user entered them, even if they contain “$” or several kinds of quotes', async () => {
    // None of these is secret, so their values stay readable in the output and can be compared.
    await requestValues([
      { name: 'PRICE', secret: false },
      { name: 'VITE_KEY', secret: false },
      { name: 'PIN', secret: false },
    ]);
    await submitAnswer({ PRICE: 'pa$word1', VITE_KEY: 'b$c', PIN: `a'b"c` });
    // Vite prefers `.env.local` to `.env`, so VITE_KEY becomes "mine". The reference in URL must
    // still be replaced by the value of HOST, whereas the “$” in PRICE must stay as it is.
    writeFileSync(join(worktree, '.env.local'), 'VITE_KEY=mine\nHOST=a\nURL=$HOST/b\n');
    // The script runs in the temporary folder, where `vite` can't be found by name, so it needs
    // the resolved address.
    const vite = JSON.stringify(import.meta.resolve('vite'));
    // The empty prefix makes `loadEnv` return variables whose names don't start with `VITE_` too.
    const script = `import(${vite}).then(({ loadEnv }) => {
      const { PRICE, VITE_KEY, URL } = loadEnv('development', '.', '');
      console.log(PRICE, VITE_KEY, URL);
      process.exit(1);
    })`;
    const id = await workspaceId();
    const config = { ...recipe(), args: ['-e', script] };
    await service.previews.updatePreviewConfig(id, config);
    const state = await service.previews.runPreview(id);
    expect(state.previewRuntime.logsTail).toEqual(['pa$word1 mine a/b']);
    expect(JSON.stringify(state.previewConfig)).not.toContain('pa$word1');

    // Creates a Next.js app in the folder `web`. Next.js would treat `$d` in an environment value as a variable, so
    // Vostrel must escape the “$” for this app.
    mkdirSync(join(worktree, 'web'));
    writeFileSync(join(worktree, 'web/package.json'), '{ "dependencies": { "next": "16" } }');
    // This value is saved in `web/.env`, not in the `.env` file that the next command names.
    await requestValues([{ name: 'SALT', secret: false }], 'web/.env');
    await submitAnswer({ SALT: 'c$d' });
    const print = [
      '--env-file=.env',
      '-e',
      'console.log(process.env.PRICE, process.env.SALT, process.env.PIN); process.exit(1)',
    ];
    await service.previews.updatePreviewConfig(id, { ...config, args: print });
    const { previewRuntime } = await service.previews.runPreview(id);
    // Only SALT has a backslash before the “$”. PRICE belongs to the outer folder and stays
    // unescaped.
    expect(previewRuntime.logsTail).toEqual([`pa$word1 c\\$d a'b"c`]);
  });

  it('reads NODE_OPTIONS from its environment file, as in a terminal', async () => {
    const guard = join(folder, 'guard.cjs');
    writeFileSync(guard, '');
    blockOtherUsersFromNodeServers(guard);
    // Resets the guard even if the test fails, so that it doesn't affect later tests.
    onTestFinished(() => blockOtherUsersFromNodeServers(''));
    // The option changes the title of the process, so printing the title shows whether Node.js has
    // applied it.
    writeFileSync(join(worktree, '.env'), 'NODE_OPTIONS=--title=own\n');
    const id = await workspaceId();
    const args = ['--env-file=.env', '-e', 'console.log(process.title); process.exit(1)'];
    await service.previews.updatePreviewConfig(id, { ...recipe(), args });
    const { previewRuntime } = await service.previews.runPreview(id);
    expect(previewRuntime.logsTail).toEqual(['own']);
  });

  it('isn’t started if its secrets can’t be removed from its output', async () => {
    await requestValues([KEY]);
    await submitAnswer({ KEY: 'hidden' });
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    rmSync(join(worktree, '.env'));
    // A folder in place of the file can't be read as one, so the service can't know which values
    // to remove.
    mkdirSync(join(worktree, '.env'));
    await expect(service.previews.runPreview(id)).rejects.toMatchObject({
      code: 'secret_source_unreadable',
    });
    rmSync(join(worktree, '.env'), { recursive: true });
    // The quoted value contains a real line break, which the form for entering secrets would have
    // refused.
    writeFileSync(join(worktree, '.env'), 'KEY="a\nb"');
    await expect(service.previews.runPreview(id)).rejects.toThrow(
      'Expected secret KEY contains a line break.',
    );
  });

  it('can’t be started if the saved data about its values is invalid, until the user enters the values again', async () => {
    await requestValues([KEY]);
    await submitAnswer({ KEY: 'hidden' });
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    await service.dispose();
    const state = join(folder, 'data/browser-workspaces/state.json');
    // Spaces make the variable's name invalid. The service was disposed before, so it can't
    // overwrite the edited file.
    writeFileSync(state, readFileSync(state, 'utf8').replace(/"KEY"/g, '"K E Y"'));
    start();
    // The preview must not run without knowing its secrets, because its output could then contain
    // them.
    await expect(service.previews.runPreview(id)).rejects.toMatchObject({
      code: 'invalid_secret_source_metadata',
    });
    // Entering the values again replaces the invalid data, and the preview can start without
    // another restart.
    await requestValues([KEY]);
    await submitAnswer({ KEY: 'hidden' });
    const { previewRuntime } = await service.previews.runPreview(id);
    expect(previewRuntime.logsTail).toEqual(['key KEY=[REDACTED]']);
  });
});
