/*
 * Runs complete handoffs between one `MovingDesktop` and its cloud sandbox, and checks the files,
 * the Git state and the phase that the sandbox reports. Most tests break a handoff at a chosen
 * request, by means of the hooks `onRequest` and `afterRequest`, and then repeat it, often after a
 * restart. All tests share the same computer and servers, so each one creates chats of its own
 * under a fresh number. The hooks of the sandbox are reset before each test, while a test has to
 * restore other things that it replaces.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { readdir, readFile, rm, symlink, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { MovingDesktop } from './handoffs-fixture';
import { write } from './source/source-fixture';
import { createGitHubSourceHost } from './source/source-host';
import { statePath } from './source-state';

let desk: MovingDesktop;
/**
 * Numbers the projects, so that names don't collide on the shared computer. After a chat has been
 * created, `chats - 1` is its number.
 */
let chats = 0;

beforeAll(async () => {
  desk = await MovingDesktop.start();
});
// A test that fails halfway can leave its hooks behind, so they are reset here. The request log is
// emptied in place, which keeps the array that the sandbox holds. `desk.caller` and
// `desk.github.onRequest` aren't reset here.
beforeEach(() => {
  desk.sandbox.onRequest = () => undefined;
  desk.sandbox.afterRequest = () => undefined;
  desk.sandbox.requests.length = 0;
});
afterAll(() => desk.stop());

const newChat = (way: 'github' | 'vostrel' = 'github') => desk.newChat(`shop-${chats++}`, way);
const textOf = (folder: string, name: string) => readFile(join(folder, name), 'utf8');
/**
 * A string must equal the whole error message, while a pattern need only match a part of it.
 */
const refused = (error: string | RegExp) => ({
  success: false,
  error: typeof error === 'string' ? error : expect.stringMatching(error),
});
/**
 * This is a function because the body of a `Response` can be read only once, so each broken
 * request needs a new one.
 */
const broken = () => new Response('{"detail":"Broken"}', { status: 500 });

/** Creates a chat that was handed over to the cloud. */
async function inCloud(way: 'github' | 'vostrel' = 'github') {
  // Afterwards the chat is active in the cloud, and the local folder holds `two` in `a.txt` and
  // `KEY=1` in `.env`. Tests that come back later rely on these values as the state that was
  // handed over.
  const chat = await newChat(way);
  await write(chat.folder, { 'a.txt': 'two', '.env': 'KEY=1' });
  expect(await desk.moveToCloud(chat.id)).toMatchObject({ success: true });
  await desk.arrive(chat.id);
  return chat;
}

it('a chat can be handed over to the cloud and back through Vostrel Git', async () => {
  desk.sandbox.preparesContext = true;
  const { id, folder, git } = await inCloud('vostrel');
  desk.sandbox.preparesContext = false;
  await desk.sandbox.work(id, { 'a.txt': 'three', '.env': 'KEY=2' });
  expect(await desk.comeBack(id)).toMatchObject({ success: true, projectPath: folder });
  expect(await textOf(folder, 'a.txt')).toBe('three');
  expect(await textOf(folder, '.env')).toBe('KEY=2');
  // The `.gitignore` of this project doesn't list `.env`, yet the file must show up neither as
  // untracked nor, in the next check, among the files of any commit on any ref.
  expect(await git('status', '--porcelain')).toBe('');
  expect(await git('log', '--all', '--name-only', '--format=')).not.toContain('.env');
});

describe('handing a chat over to the cloud', () => {
  it('succeeds if only the response to the last request is lost', async () => {
    const { id } = await newChat();
    // `afterRequest` replaces the answer once the request has been carried out. The service has
    // therefore committed the move, and the computer has to find that out in spite of the error.
    desk.sandbox.afterRequest = (request) => (request === 'POST commit-git' ? broken() : undefined);
    const moved = { success: true, handoff: { phase: 'allocating' } };
    expect(await desk.moveToCloud(id)).toMatchObject(moved);
    const { handoff_id } = desk.sandbox.statusOf(id);
    await desk.restart();
    // The same `handoff_id` shows that the repeated call picks up the existing handoff and doesn't
    // begin a second one.
    expect(await desk.moveToCloud(id)).toMatchObject({ success: true, handoff: { handoff_id } });
  });

  it('can be repeated if the application was ended after the push', async () => {
    const { id, folder, git } = await newChat();
    await write(folder, { 'a.txt': 'two' });
    // With commit, abort and status all refused, the computer can neither finish the move, nor
    // cancel it, nor ask how it stands. That leaves the service in `securing`, as if the
    // application had ended at this point.
    desk.sandbox.onRequest = (request) =>
      /commit-git|abort|status/.test(request) ? broken() : undefined;
    expect(await desk.moveToCloud(id)).toMatchObject(refused('Broken'));
    expect(desk.sandbox.statusOf(id).phase).toBe('securing');
    // This is read after the failed attempt. The repeated move has to reuse this commit, since
    // another one would change `HEAD` and the revision that arrives in the cloud.
    const pushed = await git('rev-parse', 'HEAD');
    desk.sandbox.onRequest = () => undefined;
    await desk.restart();
    expect(await desk.moveToCloud(id)).toMatchObject({ success: true });
    expect(await git('rev-parse', 'HEAD')).toBe(pushed);
    await desk.arrive(id);
    expect(desk.sandbox.statusOf(id).git_revision?.sha).toBe(pushed);
  });

  it('keeps the chat on this computer after a failure, and reports the failure to the cloud service even after a restart', async () => {
    const { id } = await newChat();
    const phase = () => desk.sandbox.statusOf(id).phase;
    // The service has carried out `prepare`, but the computer sees an error. Requests to abort
    // still get through here.
    desk.sandbox.afterRequest = (request) => (request === 'POST prepare' ? broken() : undefined);
    expect(await desk.moveToCloud(id)).toMatchObject(refused('Broken'));
    expect(phase()).toBe('securing');
    // The cancellation reaches the service after `moveToCloud` has returned, so the phase is still
    // `securing` at first and has to be awaited.
    await vi.waitFor(() => expect(phase()).toBe('idle'));

    desk.sandbox.afterRequest = () => undefined;
    desk.sandbox.onRequest = (request) =>
      /commit-git|abort|status/.test(request) ? broken() : undefined;
    expect(await desk.moveToCloud(id)).toMatchObject(refused('Broken'));
    await desk.restart();
    expect(phase()).toBe('securing');
    desk.sandbox.onRequest = () => undefined;
    // A damaged record in the same directory must not keep the other interrupted handoffs from
    // being cancelled.
    writeFileSync(join(desk.options.gitStateDirectory, 'damaged.open.json'), '');
    await desk.openMoves.cancelInterruptedHandoffs();
    expect(phase()).toBe('idle');
  });

  // Each case gives a name, a change made while the move is under way, and the reason with which
  // the move must be refused.
  it.each<[string, (folder: string) => unknown, RegExp]>([
    [
      'a private file is edited',
      (at) => writeFileSync(join(at, '.env'), 'KEY=2'),
      /configuration changed/,
    ],
    [
      'another branch is checked out',
      (at) => execFileSync('git', ['switch', '-qc', 'other'], { cwd: at }),
      /branch changed/,
    ],
  ])('fails if %s in the meantime, and keeps all local files', async (_name, act, reason) => {
    const { id, folder, git } = await newChat();
    await write(folder, { 'a.txt': 'two', '.env': 'KEY=1' });
    const { onRequest } = desk.github;
    // The change is made at the first GitHub request after `prepare`, when the move has already
    // looked at the folder. The hook then puts the earlier one back, so the change happens once.
    desk.github.onRequest = () => {
      if (desk.sandbox.requests.includes('POST prepare')) {
        act(folder);
        desk.github.onRequest = onRequest;
      }
      return undefined;
    };
    expect(await desk.moveToCloud(id)).toMatchObject(refused(reason));
    // This is needed if the hook didn't fire, because `beforeEach` doesn't reset the GitHub
    // server.
    desk.github.onRequest = onRequest;
    expect(desk.sandbox.requests).not.toContain('POST commit-git');
    expect(desk.sandbox.statusOf(id).phase).toBe('idle');
    // `main` is named explicitly because one of the cases has switched the folder to the branch
    // `other`.
    expect(await git('log', '--format=%s', 'main')).toContain('First');
    expect(await textOf(folder, 'a.txt')).toBe('two');
  });

  it('fails if another account signs in', async () => {
    const { id, folder } = await newChat();
    await write(folder, { 'a.txt': 'two' });
    const { caller } = desk;
    const other = await desk.service.signIn('collaborator');
    // The account changes just after the service has carried out `prepare`. The options read
    // `desk.caller` at each call, so the rest of the move sees the other account.
    desk.sandbox.afterRequest = (request) => {
      if (request === 'POST prepare') desk.caller = other;
      return undefined;
    };
    expect(await desk.moveToCloud(id)).toMatchObject(refused(/account changed/));
    // The computer is shared, so later tests need the first account again.
    desk.caller = caller;
    expect(desk.sandbox.requests).not.toContain('POST commit-git');
    const { gitStateDirectory, apiBaseUrl } = desk.options;
    // The refused move must leave no state record on this computer and, as the next check shows,
    // no ref in the GitHub repository.
    expect(existsSync(statePath(gitStateDirectory, apiBaseUrl, id))).toBe(false);
    expect(await desk.github.read(`ada/shop-${chats - 1}`, 'for-each-ref')).toBe('');
  });

  it('fails if the cloud service lacks a required feature, or if the checkout is already being handed over', async () => {
    const { id } = await newChat();
    // It's left open which of the two simultaneous calls is refused, so the check accepts either
    // order.
    const [first, second] = await Promise.all([desk.moveToCloud(id), desk.moveToCloud(id)]);
    expect([first, second]).toContainEqual(refused(/already in progress/));

    const { id: known, folder } = await newChat();
    // The link gives the same checkout a second path. A move through it must be refused too, so
    // comparing the paths as text wouldn't be enough.
    await symlink(folder, `${folder}-link`);
    desk.sandbox.onRequest = async (request) => {
      if (request !== 'POST commit-git') return undefined;
      desk.folders.set(known, `${folder}-link`);
      expect(await desk.moveToCloud(known)).toMatchObject(refused(/already in progress/));
      // Cancelling interrupted handoffs must spare the one that is still running. The outer move
      // succeeds below only if it does.
      await desk.openMoves.cancelInterruptedHandoffs();
      return undefined;
    };
    expect(await desk.moveToCloud(known)).toMatchObject({ success: true });

    // This service says that it's ready, but its answer lists nothing about branch and PR context,
    // so the move has to be refused.
    desk.sandbox.onRequest = (request) =>
      request === 'GET readiness'
        ? Response.json({ ready: true, protocol_version: 3, strict_actor_placement: true })
        : undefined;
    const { id: other } = await newChat();
    expect(await desk.moveToCloud(other)).toMatchObject(refused(/branch and PR context/));
  });
});

describe('returning a chat to this computer', () => {
  // The file and the private value change together: the text `theirs` also gives `KEY=theirs`.
  const work = (id: string, text: string) =>
    desk.sandbox.work(id, { 'a.txt': text, '.env': `KEY=${text}` });

  it("doesn't overwrite local changes", async () => {
    const { id, folder } = await inCloud();
    await work(id, 'theirs');
    await write(folder, { 'a.txt': 'mine' });
    expect(await desk.comeBack(id)).toMatchObject(refused(/unsaved changes/));
    // The refusal comes before the service is asked to prepare the return, so the chat simply goes
    // on in the cloud.
    expect(desk.sandbox.requests).not.toContain('POST prepare-local-resume');
    expect(await textOf(folder, 'a.txt')).toBe('mine');
    // `a.txt` is back at the text that was handed over, so the private file is now the only local
    // difference. Once it's `KEY=1` again too, the return goes through.
    await write(folder, { 'a.txt': 'two', '.env': 'KEY=mine' });
    expect(await desk.comeBack(id)).toMatchObject(refused(/secret changed on this machine/));
    expect(await textOf(folder, '.env')).toBe('KEY=mine');
    await write(folder, { '.env': 'KEY=1' });
    expect(await desk.comeBack(id)).toMatchObject({ success: true });
    expect(await textOf(folder, '.env')).toBe('KEY=theirs');
  });

  it.each(['github', 'vostrel'] as const)(
    'succeeds after git was killed during an earlier checkout from %s',
    async (way) => {
      const { id, folder, git } = await inCloud(way);
      const lock = join(folder, '.git/refs/heads/main.lock');
      const breakOff = async (text: string) => {
        await desk.sandbox.work(id, { 'a.txt': text, [`${text}.txt`]: text });
        // A directory that isn't empty takes the name of the lock file that Git needs for moving
        // `main`. Git can then update the files and the index but not the branch, as if it had
        // been killed in between.
        await write(lock, { taken: '' });
        expect(await desk.comeBack(id)).toMatchObject({ success: false });
        await rm(lock, { recursive: true });
        // The new contents are staged, while `HEAD` is still the old commit.
        expect(await git('status', '--porcelain')).toBe(`A  ${text}.txt\nM  a.txt`);
      };
      await breakOff('3');
      // The return fails at this request, yet the folder is clean afterwards. The interrupted
      // checkout is thus completed before the service is asked to prepare anything.
      desk.sandbox.onRequest = (request) =>
        request === 'POST prepare-local-resume' ? broken() : undefined;
      expect(await desk.comeBack(id)).toMatchObject(refused('Broken'));
      desk.sandbox.onRequest = () => undefined;
      expect([await textOf(folder, 'a.txt'), await git('status', '--porcelain')]).toEqual([
        '3',
        '',
      ]);

      await breakOff('4');
      // This is a harder case: the index is back at the old commit, a new file is missing, and a
      // lock is left over. `a.txt` still holds `4`, so the folder matches neither commit.
      await git('read-tree', 'HEAD');
      await rm(join(folder, '4.txt'));
      await write(folder, { '.git/index.lock': '' });
      // The lock is older than all git processes on this computer, so none of them can have created it.
      await utimes(join(folder, '.git/index.lock'), 1e9, 1e9);
      await desk.sandbox.work(id, { 'a.txt': '5' });
      expect(await desk.comeBack(id)).toMatchObject({ success: true });
      expect([await textOf(folder, 'a.txt'), await git('status', '--porcelain')]).toEqual([
        '5',
        '',
      ]);
    },
  );

  it('succeeds when it is repeated, regardless of the step that failed before', async () => {
    const { id, folder, git } = await inCloud();
    const { sandbox } = desk;
    // Breaks the return at one request and then restarts the application, so the next attempt can
    // rely only on what was stored. `moment` decides whether the request is refused or merely its
    // answer is lost.
    const attempt = async (text: string, step: string, moment: 'onRequest' | 'afterRequest') => {
      await work(id, text);
      let isUnderWay = false;
      sandbox[moment] = (request) => {
        // Requests with the same name that are sent before `prepare-local-resume` get their normal
        // answer. If that request is itself the step, it fails at once.
        isUnderWay ||= request === 'POST prepare-local-resume';
        return isUnderWay && request === step ? broken() : undefined;
      };
      expect(await desk.comeBack(id), step).toMatchObject({ success: false });
      sandbox[moment] = () => undefined;
      await desk.restart();
    };
    await attempt('3', 'POST prepare-local-resume', 'onRequest');
    await attempt('4', 'GET status', 'afterRequest');
    await attempt('5', 'GET project-secrets', 'onRequest');
    await attempt('6', 'POST commit-local-resume', 'onRequest');
    // The refused commit has left the chat active in the cloud. In the next attempt the commit is
    // carried out and just its answer is lost, so the phase becomes `idle` although the computer
    // sees a failure.
    expect(sandbox.statusOf(id).phase).toBe('active_cloud');
    await attempt('7', 'POST commit-local-resume', 'afterRequest');
    expect(sandbox.statusOf(id).phase).toBe('idle');
    expect(await desk.comeBack(id)).toMatchObject({ success: true });
    expect([await textOf(folder, 'a.txt'), await textOf(folder, '.env')]).toEqual(['7', 'KEY=7']);
    expect(await git('status', '--porcelain')).toBe('');
  });
});

describe('a chat that was started in the cloud', () => {
  // The project's local path is reported to the service, but no folder is created and
  // `desk.folders` gets no entry. The return therefore has to make a folder, and the dialog
  // answers with the home folder.
  async function beginInCloud() {
    const name = `cloud-${chats++}`;
    await desk.github.createRepository(`ada/${name}`);
    const { id: projectId } = await desk.newProject(name, join(desk.home, name));
    const { id } = await desk.caller.json<{ id: string }>('POST', '/chat/conversations', {
      project_id: projectId,
    });
    const token = [...desk.github.tokens.keys()][0] ?? '';
    const host = createGitHubSourceHost({ repository: `ada/${name}`, token });
    await desk.sandbox.begin(id, host, {
      'a.txt': 'one',
      '.gitignore': '.env*\n',
      '.env': 'KEY=0',
    });
    desk.desktop.choose = async () => desk.home;
    return id;
  }

  it('gets a folder on this computer, even after failed attempts', async () => {
    const id = await beginInCloud();
    const { localCheckout } = desk.options;
    // This makes the first round fail after the files have been restored but before that is noted.
    // The restart builds new options, so later rounds use the real function.
    desk.options.localCheckout = {
      ...localCheckout,
      markRestored: () => Promise.reject(new Error('The disk is full.')),
    };
    const refuseAt = (step: string) => (request: string) =>
      request === step ? broken() : undefined;
    for (const step of ['', 'GET project-secrets', 'POST commit-local-resume']) {
      desk.sandbox.onRequest = refuseAt(step);
      expect(await desk.comeBack(id), step).toMatchObject({ success: false });
      await desk.restart();
      // From the second attempt on, the folder must be known from the journal, so asking the user
      // again counts as an error. A restart brings a new desktop, which is why this is set in each
      // round.
      desk.desktop.choose = async () => {
        throw new Error('The folder is known.');
      };
      await desk.sandbox.work(id, { '.env': `KEY=after ${step}` });
    }
    await desk.sandbox.work(id, { '.env.local': 'NEW=1' });
    desk.sandbox.onRequest = () => undefined;
    // The service completes the return, but the answer is lost. The path of the chat isn't stored
    // yet, and the next call has to finish the rest.
    desk.sandbox.afterRequest = refuseAt('POST commit-local-resume');
    expect(await desk.comeBack(id)).toMatchObject({ success: false, retryable: true });
    expect(desk.folders.has(id)).toBe(false);
    const back = await desk.comeBack(id);
    const projectPath = desk.folders.get(id) ?? '';
    expect(back).toMatchObject({ success: true, projectPath });
    expect(await textOf(projectPath, 'a.txt')).toBe('one');
    expect(await textOf(projectPath, '.env')).toBe('KEY=after POST commit-local-resume');
    expect(await textOf(projectPath, '.env.local')).toBe('NEW=1');
  });

  it('gets another folder if the user has changed files in the first one', async () => {
    const id = await beginInCloud();
    // The failure comes after the folder has been made, so a journal that points to it is left.
    desk.sandbox.onRequest = (request) =>
      request === 'GET project-secrets' ? broken() : undefined;
    const first = await desk.comeBack(id);
    expect(first).toMatchObject({ success: false });
    desk.sandbox.onRequest = () => undefined;
    // The folder's name ends in random characters, so it's found by its beginning.
    const made = (await readdir(desk.home)).find((name) => name.startsWith(`cloud-${chats - 1}-`));
    await write(join(desk.home, made ?? ''), { 'mine.txt': 'mine' });
    // The unexpected file makes this attempt fail and sets the journal aside. The attempt after it
    // finds no journal and makes a new folder, while the first one keeps the user's file.
    expect(await desk.comeBack(id)).toMatchObject(refused('The pending local checkout changed.'));
    expect(await desk.comeBack(id)).toMatchObject({ success: true });
    expect(await textOf(join(desk.home, made ?? ''), 'mine.txt')).toBe('mine');
    expect(desk.folders.get(id)).not.toContain(made);
    await rm(join(desk.home, made ?? ''), { recursive: true });
  });
});
