/*
 * Tests the steps of adding a project against a fake desktop bridge and fake project callbacks.
 * Each test queues the bridge's answers, calls the flow as the dialogs would, and then checks the
 * open question, the waiting alerts and the calls that reached the fakes. The fakes and the alerts
 * are shared by the whole module, so the setup before each test has to reset them.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { PickedFolder } from '../../shared/channels/session';
import { toast } from '../kit';
import { deploymentsApi } from '../services/cloud/deployments/deployments-api';
import type { Project } from '../services/cloud/projects/project';
import { waitingAlerts } from '../services/show-alert';
import { AddProjectFlow } from './add-project-flow';
import { SetupChatError } from './setup-chat';

const session = { pickFolder: vi.fn(), createProjectFolder: vi.fn() };
const createProject = vi.fn();
const initGit = vi.fn();
const openProject = vi.fn();
const followProject = vi.fn();
const known = { id: 'known', name: 'Known' } as Project;
let isPending = false;
let adding: AddProjectFlow;

beforeEach(() => {
  // Must come before the fakes are set up below, because it also removes implementations.
  // Afterwards createProject returns undefined, which the flow counts as success, since only a
  // rejection means failure.
  vi.resetAllMocks();
  waitingAlerts.publish([]);
  isPending = false;
  vi.stubGlobal('DesktopBridge', { session, initGit });
  vi.spyOn(deploymentsApi, 'capabilities').mockResolvedValue({
    isLeanPublishEnabled: true,
    isGitHubAppRequired: false,
  });
  // A new flow for each test starts without an open question and without folders remembered from
  // failed attempts.
  adding = new AddProjectFlow({
    createProject,
    findProjectIn: (path) => (path === '/known' ? known : undefined),
    openProject,
    followProject,
    // Reads the variable at the time of the call, so a test can change it while the flow is in
    // use.
    isDesktopSetupPending: () => isPending,
  });
});

/**
 * Answers a single pick, so each opened folder needs its own call. Without a realPath, no known
 * project matches.
 */
const mockPickedFolder = (folder: Partial<PickedFolder>) =>
  session.pickFolder.mockResolvedValueOnce({ success: true, path: '/p', ...folder });
const question = () => adding.question.getSnapshot();

it('when the user adds a folder as a project, the application offers to create a missing git repository and to set up the development environment', async () => {
  // Only the real path belongs to the known project, so this shows that a link to a project's
  // folder opens that project.
  mockPickedFolder({ path: '/link', realPath: '/known', hasGit: true, isEmpty: false });
  await adding.openExistingFolder();
  expect(question()).toBeNull();
  expect(openProject).toHaveBeenCalledExactlyOnceWith(known);
  expect(createProject).not.toHaveBeenCalled();

  // An empty folder has nothing to set up, so it is added without a question.
  mockPickedFolder({ hasGit: true, isEmpty: true });
  await adding.openExistingFolder();
  expect(createProject).toHaveBeenLastCalledWith('/p', { setupDevEnvironment: false });

  // The missing repository matters before the emptiness does, so even an empty folder leads to the
  // question first.
  mockPickedFolder({ hasGit: false, isEmpty: true });
  await adding.openExistingFolder();
  expect(question()).toMatchObject({ kind: 'missing-git' });
  initGit.mockResolvedValueOnce({ success: true });
  await adding.createRepositoryHere();
  expect(initGit).toHaveBeenCalledWith('/p');
  // One call came from the empty folder with a repository, and the second from this folder after
  // its repository was created.
  expect(createProject).toHaveBeenCalledTimes(2);
  createProject.mockClear();

  mockPickedFolder({ hasGit: true, isEmpty: false });
  await adding.openExistingFolder();
  expect(createProject).not.toHaveBeenCalled();
  isPending = true;
  // While the desktop is still being prepared, the answer has no effect and the question stays
  // open with its folder.
  await adding.answerSetup(true);
  expect(question()).toEqual({ kind: 'setup', folderPath: '/p' });
  isPending = false;
  await adding.answerSetup(true);
  // The first answer has closed the question, so the second finds none and creates no second
  // project.
  await adding.answerSetup(true);
  expect(createProject).toHaveBeenCalledTimes(1);
  expect(createProject).toHaveBeenLastCalledWith('/p', { setupDevEnvironment: true });
});

it('links a moved folder to its existing project, or adds it as a new project if the user prefers that', async () => {
  // The new path is unknown, but the former one belongs to the known project, which makes the flow
  // treat the folder as moved.
  mockPickedFolder({
    path: '/new',
    realPath: '/new',
    formerPlace: '/known',
    hasGit: true,
    isEmpty: false,
  });
  await adding.openExistingFolder();
  // False stands for a failed link, after which the dialog has to stay open for another try.
  followProject.mockResolvedValueOnce(false);
  await adding.openMovedProject();
  expect(question()).toMatchObject({ kind: 'moved', project: known });
  followProject.mockResolvedValueOnce(true);
  await adding.openMovedProject();
  expect(followProject).toHaveBeenLastCalledWith(known, '/new');
  expect(question()).toBeNull();

  mockPickedFolder({
    path: '/new',
    realPath: '/new',
    formerPlace: '/known',
    hasGit: true,
    isEmpty: false,
  });
  await adding.openExistingFolder();
  // The folder isn't empty, so adding it as new leads to the usual setup question.
  await adding.addMovedAsNew();
  expect(question()).toEqual({ kind: 'setup', folderPath: '/new' });
});

it('shows why a project could not be created, but shows no error if the user has canceled', async () => {
  session.pickFolder.mockResolvedValueOnce({ success: false, canceled: true, path: null });
  await adding.openExistingFolder();
  expect(waitingAlerts.getSnapshot()).toEqual([]);

  session.createProjectFolder.mockResolvedValueOnce({ success: false, error: 'Disk full.' });
  expect(await adding.createNew('Shop')).toBeNull();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // A rejected call has no answer to take a text from, so the flow shows its fallback message,
  // unlike the answer above that brings its own error.
  session.createProjectFolder.mockRejectedValueOnce(new Error('No answer.'));
  expect(await adding.createNew('Shop')).toBeNull();
  // Stays in force for the rest of the test, so the failure below comes from createProject and the
  // last attempt gets a folder as well.
  session.createProjectFolder.mockResolvedValue({ success: true, path: '/shop' });
  createProject.mockRejectedValueOnce(new Error('The service said no.'));
  expect(await adding.createNew('Shop')).toBeNull();
  expect(waitingAlerts.getSnapshot()).toEqual([
    'Disk full.',
    'Failed to create project folder.',
    'The service said no.',
  ]);

  expect(await adding.createNew('Shop')).toBe('/shop');
  // The starter is 'nextjs' because the capabilities set up before each test have publishing
  // enabled.
  expect(session.createProjectFolder).toHaveBeenLastCalledWith('Shop', 'nextjs');
  expect(createProject).toHaveBeenLastCalledWith('/shop', {
    setupDevEnvironment: false,
    displayName: 'Shop',
  });
});

it('creating a project again after a failure reuses the folder from the first attempt', async () => {
  const capabilities = { isLeanPublishEnabled: false, isGitHubAppRequired: true };
  // Applies to one call, after which the capabilities from the common setup are used again.
  vi.mocked(deploymentsApi.capabilities).mockResolvedValueOnce({
    ...capabilities,
    isServiceAway: true,
  });
  expect(await adding.createNew('Shop')).toBeNull();
  // The flow stops before it asks for a folder, so an unreachable service leaves no unused folder
  // behind.
  expect(session.createProjectFolder).not.toHaveBeenCalled();

  const taken = { success: false, code: 'EEXIST', error: 'It exists.', path: null };
  session.createProjectFolder.mockResolvedValueOnce({ success: true, path: '/shop' });
  // The queued success is used first, and each later call reports that the folder exists, as on a
  // disk where the first attempt created it.
  session.createProjectFolder.mockResolvedValue(taken);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  createProject.mockRejectedValueOnce(new Error('The service said no.'));
  expect(await adding.createNew('Shop')).toBeNull();
  // The folder exists now, but the flow remembers '/shop' from the failed attempt and uses it
  // instead of asking for another name.
  expect(await adding.createNew('Shop')).toBe('/shop');
  expect(createProject).toHaveBeenCalledTimes(2);

  // The success made the flow forget the folder, so the same answer now means that the name is
  // taken.
  expect(await adding.createNew('Shop')).toBeNull();
  expect(question()).toEqual({ kind: 'taken-name', name: 'Shop' });
  mockPickedFolder({ path: '/shop', hasGit: true, isEmpty: false });
  await adding.openTakenFolder();
  expect(session.pickFolder).toHaveBeenCalledExactlyOnceWith({ projectName: 'Shop' });
  // The name typed for the new project is kept as the display name of the existing folder.
  expect(question()).toEqual({ kind: 'setup', folderPath: '/shop', displayName: 'Shop' });
  expect(waitingAlerts.getSnapshot()).toEqual([
    'The cloud service cannot be reached. Check your connection and try again.',
    'The service said no.',
  ]);
});

it('shows a message while an import takes long', async () => {
  const loading = vi.spyOn(toast, 'loading');
  // Has to happen before the import starts, so that the delay of the message runs on the fake
  // clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  mockPickedFolder({ hasGit: true, isEmpty: false });
  await adding.openExistingFolder();
  // This promise never settles, so the import stays pending; that is also why the answer below
  // isn't awaited.
  createProject.mockReturnValueOnce(new Promise(() => {}));
  void adding.answerSetup(false);
  await vi.advanceTimersByTimeAsync(5000);
  expect(loading).toHaveBeenCalledExactlyOnceWith('Importing the project…');
});

it('offers to start the setup chat again if it could not be created', async () => {
  mockPickedFolder({ hasGit: true, isEmpty: false });
  await adding.openExistingFolder();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // This error type leads to a question with the reason instead of an alert, because the flow
  // offers to repeat only the setup.
  createProject.mockRejectedValueOnce(new SetupChatError('Not yet.'));
  await adding.answerSetup(true);
  expect(waitingAlerts.getSnapshot()).toEqual([]);
  expect(question()).toEqual({ kind: 'late-setup', folderPath: '/p', reason: 'Not yet.' });
  await adding.retrySetup();
  expect(createProject).toHaveBeenCalledTimes(2);
  // The retry is allowed to reuse a setup chat, which the first attempt didn't ask for.
  expect(createProject).toHaveBeenLastCalledWith('/p', {
    setupDevEnvironment: true,
    mayReuseSetupChat: true,
  });
  expect(question()).toBeNull();
});
