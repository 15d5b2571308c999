/*
 * Runs `createProject` with a fake desktop bridge and spies on the cloud calls, and checks what it
 * leaves behind: opened chats, stored setup prompts, permission modes, the mark of an unfinished
 * setup, and alerts. The fakes and `isUserStillThere` are shared by the tests, so `beforeEach`
 * prepares the ordinary case of an imported folder again, with an empty local storage. A test then
 * changes only what its case needs.
 */
import { QueryClient } from '@tanstack/react-query';
import { beforeEach, expect, it, vi } from 'vitest';
import { cloudApi } from '../services/cloud/cloud-api';
import { authSession } from '../services/session/auth-session';
import * as showing from '../services/show-alert';
import { readStoredPermissionMode } from '../services/stored-permission-mode';
import { createProject } from './create-project';
import { readSetupKickoff } from './setup-kickoff-outbox';
import { findFolderWithUnfinishedSetup } from './unfinished-setup';

const bridge = {
  getProjectCheckoutRegistration: vi.fn(),
  registerProjectPath: vi.fn(),
  onBeforeClose: vi.fn(),
  keptTexts: { keep: async () => {} },
};
/**
 * Read when the function returned by `openProject` is called, not when it is created, so a test
 * can simulate that the user has gone to another page.
 */
let isUserStillThere = true;
const creation = {
  client: new QueryClient(),
  openProject: vi.fn(() => () => isUserStillThere),
  openConversation: vi.fn(),
  invalidateSidebar: vi.fn(),
  newChatDefaults: () => ({ default_coding_executor: 'codex' }),
};
/**
 * Has no `source_provider`, so the step that creates a GitHub repository is skipped unless a test
 * adds one.
 */
const project = { id: 'proj_1', name: 'shop', checkout_binding_id: 'b1' };

beforeEach(() => {
  // The mocks are created once for the whole module, so their recorded calls would otherwise add
  // up from test to test.
  vi.clearAllMocks();
  localStorage.clear();
  isUserStillThere = true;
  vi.stubGlobal('DesktopBridge', bridge);
  // The path ends in a slash, so splitting it gives an empty last part. The name must still be
  // “shop”.
  bridge.getProjectCheckoutRegistration.mockResolvedValue({
    success: true,
    checkout: { local_path: '/home/me/shop/' },
    project_origin: 'imported',
  });
  bridge.registerProjectPath.mockResolvedValue({ success: true });
  vi.spyOn(cloudApi, 'createProject').mockResolvedValue(project as never);
  // Returns the request together with an ID, so that the chat passed to `openConversation` shows
  // which defaults were sent.
  vi.spyOn(cloudApi, 'createConversation').mockImplementation(
    async (request) => ({ id: 'c1', ...request }) as never,
  );
});

it('names a project after its folder, and stores the setup prompt before opening the chat', async () => {
  // This check runs at the moment the chat is opened, and so proves the order: a prompt stored
  // afterwards would be missing here. If it fails, the error passes through `createProject` and
  // fails the test.
  creation.openConversation.mockImplementationOnce(() =>
    expect(readSetupKickoff('c1')?.clientMessageId).toBe('setup:c1'),
  );
  await createProject('/home/me/shop/', { setupDevEnvironment: true }, creation);
  expect(cloudApi.createProject).toHaveBeenCalledWith(expect.objectContaining({ name: 'shop' }));
  expect(creation.openConversation).toHaveBeenCalledWith({
    id: 'c1',
    project_id: 'proj_1',
    checkout_binding_id: 'b1',
    default_coding_executor: 'codex',
    permission_mode: 'full_access',
  });
});

it('createProject doesn’t open the new project’s chat if the user has opened another page in the meantime', async () => {
  isUserStillThere = false;
  await createProject('/p', { setupDevEnvironment: true }, creation);
  expect(creation.openConversation).not.toHaveBeenCalled();
  // The chat was created and has its setup prompt, even though it wasn't opened.
  expect(readSetupKickoff('c1')).not.toBeNull();
});

it('keeps the new project, but creates no setup chat, if the project’s folder can’t be registered', async () => {
  bridge.registerProjectPath.mockResolvedValue({ success: false, error: 'Gone.' });
  await expect(createProject('/p', { setupDevEnvironment: true }, creation)).rejects.toThrow(
    'Project path registration failed: Gone.',
  );
  // The project is opened before the folder is registered for the setup chat, so the failure
  // doesn't keep the user from it.
  expect(creation.openProject).toHaveBeenCalled();
  expect(cloudApi.createConversation).not.toHaveBeenCalled();
});

it('makes agents ask before each change in a new project, but not in a project that already has chats', async () => {
  const options = { setupDevEnvironment: false, asksFirst: true };
  // Applies to the first call only. That project has 2 chats, so nothing is stored and the mode
  // reads as `full_access`. The second call gets the project without a count, so `ask_first` is
  // stored.
  vi.mocked(cloudApi.createProject).mockResolvedValueOnce({
    ...project,
    conversation_count: 2,
  } as never);
  await createProject('/p', options, creation);
  expect(readStoredPermissionMode('proj_1')).toBe('full_access');
  await createProject('/p', options, creation);
  expect(readStoredPermissionMode('proj_1')).toBe('ask_first');
});

it('reuses the setup chat that the service created in an earlier attempt', async () => {
  // The listed chat is `c0`, while a newly created one would be `c1`, so the ID tells whether the
  // chat was reused.
  vi.spyOn(cloudApi, 'listConversations').mockResolvedValue({
    conversations: [{ id: 'c0', last_user_prompt_preview: null }],
  } as never);
  // The key of the mark contains the user's ID, so the mark can only be found with this user
  // signed in.
  vi.spyOn(authSession, 'getState').mockReturnValue({
    status: 'authenticated',
    user: { id: 'ada' },
  } as never);
  localStorage.setItem('vostrel.unfinished-setup.ada', '/p');
  expect(findFolderWithUnfinishedSetup()).toBe('/p');
  await createProject('/p', { setupDevEnvironment: true, mayReuseSetupChat: true }, creation);
  expect(creation.openConversation).toHaveBeenCalledWith(expect.objectContaining({ id: 'c0' }));
  expect(readSetupKickoff('c0')).not.toBeNull();
  expect(localStorage.getItem('vostrel.unfinished-setup.ada')).toBeNull();
});

it('creates the GitHub repository of a new project, and shows the error if that fails, wherever the user is', async () => {
  isUserStillThere = false;
  const kept = { ...project, source_provider: 'github' };
  vi.spyOn(cloudApi, 'createProject').mockResolvedValue(kept as never);
  // Being eligible and having no `repository` is what lets the chosen host be sent to the service.
  bridge.getProjectCheckoutRegistration.mockResolvedValue({
    success: true,
    project_origin: 'new',
    managed_source_eligible: true,
    checkout: { local_path: '/p' },
  });
  const offer = { route: 'github', suggestedName: 'p', ghAccount: 'ada', pushEligible: true };
  // A success without `provisioned` or `alreadyPresent` counts as a failure, so the error is shown
  // together with the hint on how to try again.
  const ensureGitHubRepo = vi.fn(async () => ({ success: true, error: 'Taken.' }));
  const custodyProbe = async () => ({ success: true, ...offer });
  vi.stubGlobal('DesktopBridge', { ...bridge, custodyProbe, ensureGitHubRepo });
  const alerts = vi.spyOn(showing, 'showAlert').mockReturnValue();
  const options = { setupDevEnvironment: false, sourceProvider: 'github' as const };
  // The missing repository doesn't reject the call, and the project is returned as the service
  // created it.
  expect(await createProject('/p', options, creation)).toEqual(kept);
  expect(cloudApi.createProject).toHaveBeenCalledWith(
    expect.objectContaining({ source_provider: 'github' }),
  );
  expect(ensureGitHubRepo).toHaveBeenCalledExactlyOnceWith({
    projectId: 'proj_1',
    projectPath: '/p',
    repositoryName: 'p',
    expectedAccount: 'ada',
    allowPush: true,
  });
  expect(alerts).toHaveBeenCalledExactlyOnceWith(
    'Taken. To try again, press Sync GitHub in a chat of this project.',
  );
});
