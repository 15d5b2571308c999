/*
 * Follows the ways in which a project gets a folder on this computer: creating a new one,
 * importing an existing one, linking one to a project of the account, and downloading the
 * repository of a shared project. The tests call the application's functions directly and answer
 * its folder dialogs through `chooser`, while a scripted GitHub takes the place of the real one.
 * The display and GitHub have to be ready before the application starts, because their settings
 * are passed to it then. The tests share one application, so folders and projects of earlier tests
 * still exist in later ones.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { openDisplay } from './display.mjs';
import { eventually } from './eventually';
import { FolderChooser } from './folder-chooser';
import { ScriptedGitHub } from './github/scripted-github';
import { createCloudClient } from './signed-in-window';
import { WorkingApplication } from './working-application';

let closeDisplay: () => void;
let github: ScriptedGitHub;
let working: WorkingApplication;
let chooser: FolderChooser;

beforeAll(async () => {
  closeDisplay = await openDisplay();
  github = await ScriptedGitHub.start();
  working = await WorkingApplication.start(async () => {}, {
    ...github.settings,
    DISPLAY: process.env.DISPLAY ?? '',
  });
  chooser = await FolderChooser.install(working.application.home);
  const gh = await readFile(join(github.programs, 'gh'));
  // The mode makes the copy executable; files are otherwise created without that permission.
  await writeFile(join(working.application.home, 'programs', 'gh'), gh, { mode: 0o755 });
});
beforeEach(() => working.application.logOutputOnFailure());
afterAll(async () => {
  await working.stop();
  await github.stop();
  closeDisplay();
});

interface Registration {
  success: boolean;
  project_origin: string;
  checkout: { local_path: string };
  repository: object | null;
}

/** Creates a project for a folder in the same way as the window does. */
async function openProject(name: string, folder: string) {
  // The answer describes the folder, and parts of it go unchanged into the request that creates
  // the project.
  const registration = await working.call<Registration>(
    'getProjectCheckoutRegistration',
    folder,
    'import',
  );
  expect(registration).toMatchObject({ success: true });
  const { checkout, repository, project_origin } = registration;
  const project = await working.ask('POST', '/projects', {
    name,
    checkout,
    repository,
    project_origin,
  });
  // Comes after the project was created in the cloud. The local registration is a separate step,
  // and `openProject` fails if either is refused.
  expect(await working.call('registerProjectPath', folder)).toEqual({ success: true });
  return project as unknown as { id: string; checkout_binding_id: string; project_origin: string };
}

it('a new project starts with a commit, and an agent can work in it', async () => {
  const created = await working.call<{ path: string }>('session.createProjectFolder', 'My App');
  const folder = join(working.application.home, 'vostrel-projects', 'my_app');
  expect(created).toEqual({ success: true, path: folder });
  // The log has one line for each commit, so this also proves that there is exactly one.
  expect(await runGit(['log', '--format=%s'], folder)).toBe('Initialize project starter');
  // The line of the branch stands alone, so there are neither changed nor untracked files.
  expect(await runGit(['status', '--porcelain', '--branch'], folder)).toBe('## main');

  const project = await openProject('My App', folder);
  expect(project).toMatchObject({ project_origin: 'new' });
  const chat = await working.newChat('full_access', undefined, project);
  await working.submit(chat, 'write notes.txt: Good day');
  const worktree = await eventually(async () => {
    const place = await working.getChatFolder(chat);
    // The agent works in a separate worktree. An assertion that fails here makes `eventually` try
    // again until the chat has its folder.
    expect(place).toContain('my_app-vostrel-worktrees');
    return place;
  });
  await eventually(async () => {
    expect(await readFile(join(worktree, 'notes.txt'), 'utf8')).toBe('Good day\n');
  });
  // What the agent wrote must not appear in the user's own folder.
  expect(await runGit(['status', '--porcelain'], folder)).toBe('');

  await writeFile(join(folder, 'own.txt'), 'mine');
  // `my app` leads to the same folder as `My App`, namely `my_app`. The existing folder, which now
  // holds a file of the user, must be refused rather than reused.
  expect(await working.call('session.createProjectFolder', 'my app')).toMatchObject({
    code: 'EEXIST',
    error: expect.stringContaining('Open the existing folder instead.'),
  });
});

it('existing folders can be opened as projects, or linked to projects from other computers', async () => {
  const { home } = working.application;
  const [plain, own] = [join(home, 'plain'), join(home, 'own')];
  await Promise.all([mkdir(plain), mkdir(own)]);
  await makeRepository(own);

  const pick = async (folder?: string) => {
    // Not awaited here, because the call ends only after the dialog is answered. Waiting for it
    // first would block the test forever.
    const answer = working.call('session.pickFolder');
    expect(await chooser.opened()).toBe('Select Project Folder');
    await chooser.choose(folder);
    return answer;
  };
  // Choosing no folder means that the user cancels the dialog.
  expect(await pick()).toEqual({ success: false, canceled: true, path: null });
  expect(await pick(plain)).toMatchObject({ path: plain, hasGit: false, isEmpty: true });
  expect(await working.call('getProjectCheckoutRegistration', plain)).toMatchObject({
    success: false,
  });
  expect(await pick(own)).toMatchObject({ path: own, hasGit: true, isEmpty: false });
  const project = await openProject('Own', own);
  expect(project).toMatchObject({ project_origin: 'imported' });

  // Creates a project that belongs to the account, but has no folder on this computer yet.
  const { id } = await working.ask('POST', '/projects', { name: 'Elsewhere' });
  const link = async (folder: string) => {
    const answer = working.call('linkProjectCheckout', id);
    expect(await chooser.opened()).toBe('Link a folder to Elsewhere');
    await chooser.choose(folder);
    return answer;
  };
  // A folder can belong to one project only, and the error names the project that has it.
  expect(await link(own)).toEqual({
    success: false,
    error: 'This folder is already linked to Own.',
  });
  // The folder has no Git repository, for which registration failed above, but it can still be
  // linked.
  expect(await link(plain)).toMatchObject({
    success: true,
    checkout: { project_id: id, local_path: plain },
  });
  const file = join(plain, 'a.txt');
  await writeFile(file, 'a');
  // Shows that the application gives access to files of the folder after linking it.
  expect(await working.call('statProjectFile', file)).toMatchObject({ success: true });
});

it("another person's project can be downloaded after accepting the invitation", async () => {
  const source = join(github.folder, 'source');
  await mkdir(source);
  await makeRepository(source);
  await github.addRepository('eve/Store', source);
  const eve = await createCloudClient(working.cloud, 'collaborator');
  // The full name has to be that of the repository added to the scripted GitHub, as the download
  // below asks for it by this name.
  const { id } = await eve('POST', '/projects', {
    name: 'Store',
    repository: {
      provider: 'github',
      provider_host: '127.0.0.1',
      provider_repository_id: '100',
      repository_full_name: 'eve/Store',
      visibility: 'private',
      canonical_clone_url_hash: 'x',
    },
  });
  await eve('POST', `/projects/${id}/members`, { email: 'host@vostrel.localhost' });
  // The application's own account accepts, so from here on the steps are those of the invited
  // person.
  const invitations = await working.ask('GET', '/projects/invitations/notifications');
  const [{ invitation_id }] = invitations as unknown as [{ invitation_id: string }];
  await working.ask('POST', `/projects/invitations/${invitation_id}/accept`);

  const request = { projectId: id, repositoryFullName: 'eve/Store' };
  const answer = working.call<{ path: string }>('cloneSharedProjectCheckout', request);
  expect(await chooser.opened()).toBe('Choose where to download eve/Store');
  await chooser.choose(working.application.home);
  const { path } = await answer;
  // The chosen folder is the parent of the download, whose name comes from the repository:
  // `eve/Store` becomes `Store`.
  expect(path).toBe(join(working.application.home, 'Store'));
  const file = join(path, 'readme.md');
  expect(await working.call('statProjectFile', file)).toMatchObject({ success: true });
});
