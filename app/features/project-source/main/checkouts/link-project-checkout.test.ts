/*
 * Tests linking a project to an existing folder and downloading a shared project, with real git
 * repositories in temporary folders, a local test service and a scripted GitHub. The service and
 * GitHub run for the whole file, while the desktop, its home folder and the environment variables
 * are renewed before each test. Tests steer the flow through `desktop.choose`, which answers the
 * folder dialog, and through `github.onGh`, which can act in the middle of an operation. They
 * check the answer and often also whether the folder was registered.
 */
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { startTestService, type TestService } from '../../../../../local/cloud/test-service';
import { ScriptedGitHub } from '../../../../../tests/github/scripted-github';
import { createConversationClient } from '../../../../main/backend/conversation-client';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { ConversationFolders } from '../workspace/conversation-folders';
import { addSubmodulesToWorktree } from '../workspace/worktrees/carry-changes';
import { resolveProjectCheckoutRegistration } from './checkout-registration';
import { provideGitAlone, TestDesktop } from './desktop-fixture';
import { downloadSharedProject } from './download-shared-project';
import type { GitHubAccess } from './github-connection';
import { createProjectCheckoutLinker } from './link-project-checkout';
import { letUserChooseProjectFolder } from './pick-project-folder';

/**
 * Shared by all tests, so projects of earlier tests may still be stored. Assertions therefore look
 * for their own project id instead of comparing whole lists.
 */
let cloud: TestService;
let github: ScriptedGitHub;
let desktop: TestDesktop;
let searchPath: string;

beforeAll(async () => {
  cloud = await startTestService();
  github = await ScriptedGitHub.start();
  const source = join(github.folder, 'source');
  await mkdir(source);
  await makeRepository(source);
  // Both repositories are made from one source, so refusing the wrong one can't rest on different
  // files.
  for (const name of ['ada/shop', 'ada/other']) await github.addRepository(name, source);
});
afterAll(async () => {
  await cloud.close();
  await github.stop();
});
beforeEach(async () => {
  // The code under test reads `process.env` at the time of each request, so stubbing before a test
  // is enough.
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  // Must be read before the next line, which puts the scripted programs in front. The test without
  // `gh` needs the path as it was.
  searchPath = process.env.PATH ?? '';
  vi.stubEnv('PATH', github.programs + delimiter + searchPath);
  const home = await createTemporaryFolder(onTestFinished);
  desktop = new TestDesktop(cloud, await cloud.signIn('host'), home);
  // Undoes what tests change on the shared `github`. `onGh` isn't reset here, so a test that sets
  // it must clear it itself.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    github.isSignedIn = true;
    github.refusal = null;
  });
});

/**
 * Has only the two members given here, hence the cast. It yields no token, which leaves the user's
 * own `gh` sign-in as the way to GitHub.
 */
const WITHOUT_GITHUB_APP = {
  generation: () => 0,
  repositoryToken: async () => null,
} as unknown as GitHubAccess;

/**
 * Without a name, the project is local-only and accepts folders that have no GitHub origin.
 */
const addProject = (fullName?: string) => desktop.addProject(github, fullName);

async function checkOut(name: string, origin?: string): Promise<string> {
  const folder = await desktop.folder(name);
  await makeRepository(folder);
  if (origin) await runGit(['remote', 'add', 'origin', origin], folder);
  return folder;
}

/** Signs the same account in again, and makes the old token invalid. */
async function renewSession(): Promise<void> {
  // Keeps the old caller, because it is the one that has to be signed out after the new one has
  // taken its place.
  const { caller } = desktop;
  desktop.caller = await cloud.signIn('host');
  await caller.signOut();
  // Proves that the old token is dead. Otherwise the tests that renew a session could pass while
  // still using it.
  expect((await caller.request('GET', '/projects')).status).toBe(401);
}

/**
 * Used with `toEqual`, this also rules out further properties with a value, so a refusal can't
 * carry a checkout.
 */
const refusal = (words: string) => ({ success: false, error: expect.stringContaining(words) });

describe('linking a project to a folder', () => {
  // Makes a new linker for each call, so what one call leaves behind must be in the services or
  // origins, not in the linker.
  const link = async (projectId: string, folder: string) => {
    desktop.choose = async () => folder;
    return createProjectCheckoutLinker(desktop.services, desktop.origins)(projectId);
  };
  const isTrusted = (folder: string) => desktop.registry.isRegistered(folder);

  it('accepts a checkout whose origin has a former name of the repository', async () => {
    const folder = await checkOut('shop', github.originOf('Ada/Old-Shop'));
    // ada/shop was added first, so it is the first value. Storing the same entry under the old
    // name too lets a lookup of that name find the current repository, as on GitHub after a
    // rename.
    const [repository] = github.repositories.values();
    if (repository) github.repositories.set('ada/old-shop', repository);
    const project = await addProject('ada/shop');
    expect(await link(project, folder)).toMatchObject({
      success: true,
      checkout: { project_id: project, device_id: 'desk', local_path: folder },
    });
    expect(isTrusted(folder)).toBe(true);
    expect(desktop.services.roots.register).toHaveBeenCalledWith(folder, expect.anything());
    // Two separate rules are checked: a project that has a folder gets no second one, and a folder
    // that is linked isn't given to another project.
    expect(await link(project, folder)).toEqual(refusal('already has a folder connected'));
    expect(await link(await addProject('ada/shop'), folder)).toEqual(
      refusal('This folder is already linked to ada/shop'),
    );
  });

  it('uses `gh` if no GitHub App is connected', async () => {
    const folder = await checkOut('shop', github.originOf('ada/shop'));
    const project = await addProject('ada/shop');
    desktop.services.github = WITHOUT_GITHUB_APP;
    // The same project and folder are tried twice, so this also shows that a refusal leaves
    // nothing behind that blocks a later attempt.
    github.isSignedIn = false;
    expect(await link(project, folder)).toEqual(refusal('You are not signed in to GitHub'));
    github.isSignedIn = true;
    expect(await link(project, folder)).toMatchObject({ success: true });
    expect(isTrusted(folder)).toBe(true);
  });

  it('asks for a GitHub account if there is neither a GitHub App nor `gh`', async () => {
    const folder = await checkOut('shop', github.originOf('ada/shop'));
    const project = await addProject('ada/shop');
    desktop.services.github = WITHOUT_GITHUB_APP;
    await provideGitAlone(searchPath);
    // Differs from the message for a signed-out `gh`: without the tool there is nothing to sign in
    // to, so the user is pointed to Vostrel's own connection.
    expect(await link(project, folder)).toEqual(refusal('Connect a GitHub account in Vostrel'));
  });

  it('refuses folders that are not the main checkout of the right repository', async () => {
    const right = await checkOut('right', github.originOf('ada/shop'));
    // Git finds the repository of `right` from in here too, so the linker has to notice that this
    // isn't its top folder.
    const inner = await desktop.folder('right', 'inner');
    const worktree = join(desktop.home, 'worktree');
    // The worktree shares the origin of `right`. Only its being a worktree can be the reason for
    // the refusal.
    await runGit(['worktree', 'add', '-q', worktree], right);
    const project = await addProject('ada/shop');
    // The folders are all created before the loop starts. The message for the foreign origin names
    // the local host, because the scripted GitHub takes the place of the real one.
    for (const [folder, words] of [
      [inner, 'rather than a subfolder or worktree'],
      [worktree, 'rather than a subfolder or worktree'],
      [
        await checkOut('other', github.originOf('ada/other')),
        "containing this project's repository",
      ],
      [await checkOut('elsewhere', 'https://git.example/a/b'), 'not a recognized 127.0.0.1'],
      [await checkOut('alone'), 'has no GitHub origin'],
      [join(desktop.home, 'none'), 'Choose a project folder.'],
    ] as const) {
      // All cases use one project. If a refused folder were linked after all, the next case would
      // fail with a message about a folder that is already connected.
      expect(await link(project, folder)).toEqual(refusal(words));
      expect(isTrusted(folder)).toBe(false);
    }
    const local = await addProject();
    // Lies inside the repository `alone` from the list above. The rule about subfolders thus holds
    // for local projects too.
    const alone = await desktop.folder('alone', 'inner');
    expect(await link(local, alone)).toEqual(refusal('rather than a subfolder or worktree'));
    expect(await link(local, right)).toEqual(refusal('This project is local-only.'));
    // A local project needs no repository at all, so a folder without git is accepted.
    expect(await link(local, await desktop.folder('plain'))).toMatchObject({ success: true });
  });

  it('updates the chats and worktrees of a project that was moved', async () => {
    const project = await addProject();
    const folder = await checkOut('shop');
    const part = await checkOut('part');
    // Git refuses to clone submodules from a local path by default, so the setting allows it for
    // this one command.
    const add = ['-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', part, 'part'];
    await runGit(add, folder);
    await runGit(['commit', '-qm', 'Add a part'], folder);
    expect(await link(project, folder)).toMatchObject({ success: true });
    // Lies beside the project's folder and not in it, so the later move leaves it in place while
    // its link to the main repository still names the old path.
    const worktree = join(`${folder}-vostrel-worktrees`, 'amber');
    await runGit(['worktree', 'add', '-q', worktree], folder);
    await addSubmodulesToWorktree(folder, worktree);
    const { id } = await desktop.caller.json<{ id: string }>('POST', '/chat/conversations', {
      project_id: project,
    });
    // Only `repo_root` names the folder that will move. The worktree's own paths must come through
    // the update unchanged.
    const git = {
      mode: 'worktree',
      branch: 'amber',
      base_branch: 'main',
      updated_at: '',
      repo_root: folder,
      resolved_project_path: worktree,
      worktree_path: worktree,
    };
    const chat = `/chat/conversations/${id}`;
    await desktop.caller.json('PATCH', `${chat}/metadata`, { metadata: { git } });
    const folders = new ConversationFolders();
    folders.bind(id, worktree);
    const conversations = createConversationClient({
      apiBaseUrl: cloud.address,
      // Reads the token whenever it is asked for, so the client follows `desktop.caller` when that
      // is replaced.
      getAccessToken: () => desktop.caller.token,
    });
    desktop.services.chats = { conversations, folders };

    const moved = join(await desktop.folder('elsewhere'), 'store');
    // Moves the folder without telling the app. Nothing is left at the old path, which
    // `findFormerPlace` requires before it reports a former place.
    await rename(folder, moved);
    const update = vi.spyOn(conversations, 'updateConversationGitMetadata');
    // Only the first update fails. The attempt must be repeatable, so the former place still has
    // to be known afterwards, as the next assertions check.
    update.mockRejectedValueOnce(new Error('The connection was lost.'));
    expect(await link(project, moved)).toEqual(refusal('The connection was lost.'));
    // The user picks the moved folder when opening it. Linking the project must then not ask for the folder again.
    desktop.choose = async () => moved;
    expect(await letUserChooseProjectFolder(desktop.services, desktop.origins)).toMatchObject({
      formerPlace: folder,
    });
    // From here on, opening the folder dialog fails the test.
    desktop.choose = () => expect.unreachable();
    const linker = createProjectCheckoutLinker(desktop.services, desktop.origins);
    // The folder passed in must be the one just picked. Being refused for the old path doesn't use
    // up that choice, since the next call succeeds with the same linker.
    expect(await linker(project, folder)).toEqual(refusal('Choose the folder again.'));
    expect(await linker(project, moved)).toMatchObject({ checkout: { local_path: moved } });
    // Apart from the new root and the time, the metadata must be exactly what was stored before
    // the move.
    expect(await desktop.caller.json('GET', chat)).toMatchObject({
      metadata: { git: { ...git, repo_root: moved, updated_at: expect.any(String) } },
    });
    // Git can only answer here if the worktree's link, which held the old path, was repaired. The
    // empty status shows that its files and the submodule count as unchanged.
    expect(await runGit(['branch', '--show-current'], worktree)).toBe('amber');
    expect(await runGit(['status', '--porcelain'], worktree)).toBe('');
    // The binding from before the move must be gone, so that the chat doesn't go on using it.
    expect(folders.find(id)).toBeNull();
    expect(await desktop.caller.json('GET', '/projects/devices/desk/checkouts')).toContainEqual(
      expect.objectContaining({ project_id: project, local_path: moved }),
    );
    // The old path no longer exists, yet the message is about the existing link. That rule
    // therefore comes before any check of the folder.
    expect(await link(project, folder)).toEqual(refusal('already has a folder connected'));
  });

  it.each([
    ['signed out', { isSignedIn: false }, 'You are not signed in to GitHub on this device.'],
    ['rate limit reached', { refusal: { status: 429 } }, 'GitHub is limiting requests.'],
    ['without access', { refusal: { status: 404 } }, 'cannot access this repository'],
  ])('explains the problem with GitHub: %s', async (_state, state, words) => {
    const folder = await checkOut('shop', github.originOf('ada/shop'));
    const project = await addProject('ada/shop');
    // Set only after the project exists, so that the problem first shows while linking. The
    // cleanup in `beforeEach` restores both fields that the table changes.
    Object.assign(github, state);
    expect(await link(project, folder)).toEqual(refusal(words));
    expect(isTrusted(folder)).toBe(false);
  });

  // The changes are functions because the table is built while tests are collected, when `cloud`
  // and `desktop` have no value yet.
  const CHANGES: [string, () => unknown, string][] = [
    [
      'a sign-in with another account',
      async () => {
        desktop.caller = await cloud.signIn('collaborator');
      },
      'Your account or computer connection changed.',
    ],
    [
      'a restart of the agent runtime',
      () => {
        // The runtime keeps the id that the download test expects too, so the generation is what
        // reveals the restart.
        desktop.runtime = { runtimeId: 'runtime', generation: 2 };
      },
      'Your account or computer connection changed.',
    ],
  ];

  it.each(CHANGES)(
    'fails if %s happens while the folder dialog is open',
    async (_change, change, words) => {
      const folder = await desktop.folder('plain');
      const project = await addProject();
      // Kept because one of the changes replaces `desktop.caller`. Only the original account can
      // show whether a checkout was stored for it.
      const owner = desktop.caller;
      const linker = createProjectCheckoutLinker(desktop.services, desktop.origins);
      desktop.choose = async () => {
        // Calls the same linker while its first selection is still open. The second call must be
        // refused at once, without disturbing the first.
        expect(await linker(project)).toEqual(
          refusal('Finish the current folder selection first.'),
        );
        await change();
        return folder;
      };
      expect(await linker(project)).toEqual(refusal(words));
      expect(isTrusted(folder)).toBe(false);
      // Looks at the service as well, because a registration could have been stored there although
      // the answer was a failure.
      expect(await owner.json('GET', '/projects/devices/desk/checkouts')).not.toContainEqual(
        expect.objectContaining({ project_id: project }),
      );
    },
  );

  it('succeeds if the session is renewed while the folder dialog is open', async () => {
    const folder = await desktop.folder('plain');
    const project = await addProject();
    desktop.choose = async () => {
      // The token changes but the account stays the same, so the linker must compare who is signed
      // in, not the token.
      await renewSession();
      return folder;
    };
    expect(
      await createProjectCheckoutLinker(desktop.services, desktop.origins)(project),
    ).toMatchObject({
      success: true,
    });
    expect(isTrusted(folder)).toBe(true);
  });

  it('fails if another folder replaces the chosen one', async () => {
    const folder = await checkOut('shop', github.originOf('ada/shop'));
    const project = await addProject('ada/shop');
    // `gh auth` runs after the folder was chosen, so the folder is replaced in the middle of the
    // checks.
    github.onGh = async ([command]) => {
      if (command === 'auth') {
        // Clears the hook before anything else, so that the swap happens once and no later test
        // inherits it.
        github.onGh = () => undefined;
        await rename(folder, `${folder}-before`);
        // The new folder has the same path, so comparing paths wouldn't reveal the exchange.
        await mkdir(folder);
      }
      return undefined;
    };
    expect(await link(project, folder)).toEqual(refusal('The selected folder changed.'));
    expect(isTrusted(folder)).toBe(false);
  });
});

describe('downloading a shared project', () => {
  // Always asks for ada/shop, whatever the project's own repository is. One test uses this to
  // provoke a mismatch.
  const download = (projectId: string) =>
    downloadSharedProject(
      { projectId, repositoryFullName: 'ada/shop' },
      desktop.services,
      desktop.origins,
    );

  it('trusts the new folder, even if the session is renewed meanwhile', async () => {
    const project = await addProject('ada/shop');
    // The user picks the parent folder. The download creates `shop` inside it.
    desktop.choose = async () => {
      await renewSession();
      return desktop.home;
    };
    const folder = join(desktop.home, 'shop');
    const answer = await download(project);
    expect(answer).toMatchObject({ success: true, path: folder });
    expect(desktop.registry.isRegistered(folder)).toBe(true);
    const device = { deviceId: 'desk', originRuntimeId: 'runtime' };
    // Reads the registration from the folder again, to show that the answer agrees with what a
    // later look at the same folder finds.
    const { checkout } = await resolveProjectCheckoutRegistration(folder, device);
    expect(answer).toMatchObject({ checkout });
  });

  it("keeps the downloaded files but doesn't trust their folder if another user signs in during the download", async () => {
    const project = await addProject('ada/shop');
    desktop.choose = async () => desktop.home;
    github.onGh = async ([command]) => {
      // Switches the account when the download runs its `gh repo` command, so the session that
      // started it is no longer current at the end.
      if (command === 'repo') desktop.caller = await cloud.signIn('collaborator');
      return undefined;
    };
    // `github` outlives this test and `beforeEach` doesn't reset the hook, so later downloads
    // would switch the account too.
    onTestFinished(() => {
      github.onGh = () => undefined;
    });
    expect(await download(project)).toMatchObject({
      code: 'desktop_session_unavailable',
      error: expect.stringContaining('Any downloaded files are safe.'),
    });
    const folder = join(desktop.home, 'shop');
    // Succeeds only if the folder exists, because `writeFile` doesn't create missing folders. This
    // shows that the download wasn't removed.
    await writeFile(join(folder, 'mine.txt'), '');
    expect(desktop.registry.isRegistered(folder)).toBe(false);
  });

  it('fails if the project may not be downloaded, or no folder is chosen', async () => {
    // No project has this id, so the check of the project fails before anything is downloaded.
    expect(await download('none')).toMatchObject({
      code: 'clone_failed',
      details: 'Vostrel could not verify this project. Refresh and try again.',
    });
    expect(await download(await addProject('ada/other'))).toMatchObject({
      details: expect.stringContaining('not available to download'),
    });
    // `desktop.choose` isn't set in this test, so the dialog ends without a folder. This counts as
    // canceled, not as a failed download.
    expect(await download(await addProject('ada/shop'))).toMatchObject({
      code: 'destination_canceled',
      canceled: true,
    });
  });
});
