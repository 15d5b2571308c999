/*
 * Tests projects through the HTTP interface of a running test service, with one account that owns
 * the projects and one that is invited to them. The helpers open a project from a folder and take
 * the guest through an invitation. Some tests also connect a runtime, which stands for a user's
 * computer, to see which prompts reach it. The service and its data are shared by the tests, so
 * they use different folder names, and their order matters where a whole list is compared.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { eventually } from '../../../tests/eventually';
import {
  connectRuntimeToTestService,
  createTestCheckout,
  startTestService,
  subscribeAndCollectMessages,
  type TestCaller,
  type TestService,
} from '../test-service';

/**
 * Set once before the tests and not reset between them, so projects and invitations from earlier
 * tests are still there in later ones.
 */
let service: TestService;
let host: TestCaller;
let guest: TestCaller;

beforeAll(async () => {
  service = await startTestService();
  host = await service.signIn('host');
  guest = await service.signIn('collaborator');
});
afterAll(() => service.close());

interface Project {
  id: string;
  name: string;
  path: string | null;
  checkout_binding_id: string;
  repository_full_name: string | null;
}

/**
 * Names the computer that sends the request. The service uses this header to choose the checkout
 * it describes.
 */
const on = (device: string) => ({ 'X-Vostrel-Device-Id': device });
/**
 * An identity that passes the service's schema. Only the name differs between repositories; the
 * provider's ID is the same for each.
 */
const repository = (full_name: string) => ({
  provider: 'github',
  provider_host: 'github.com',
  provider_repository_id: '7',
  repository_full_name: full_name,
  repository_owner_id: null,
  default_branch: 'main',
  visibility: 'private',
  canonical_clone_url_hash: 'sha256:0',
});
/**
 * The folder is derived from the name, so opening the same name on the same device means the same
 * folder. The additional fields come last, so a test can replace the checkout or the repository.
 */
const open = (caller: TestCaller, device: string, name: string, more = {}) =>
  caller.json<Project>('POST', '/projects', {
    name,
    checkout: createTestCheckout(device, name),
    repository: null,
    ...more,
  });

/**
 * Makes the guest a member in the same way as a user would: the host invites, and the guest finds
 * the invitation and accepts it. It rejects if one of the requests fails, which a test below
 * relies on.
 */
async function join(project: Project) {
  await host.json('POST', `/projects/${project.id}/members`, {
    email: 'collaborator@vostrel.localhost',
  });
  // The newest invitation comes first, so this is the one just created, even if earlier tests left
  // others.
  const [invitation] = await guest.json<{ invitation_id: string; status: string }[]>(
    'GET',
    '/projects/invitations/notifications',
  );
  expect(invitation).toMatchObject({
    project_name: project.name,
    invited_by: 'Host',
    invited_by_email: 'host@vostrel.localhost',
    status: 'pending',
  });
  await guest.json('POST', `/projects/invitations/${invitation?.invitation_id}/accept`);
}

describe('a project', () => {
  it('is not created a second time if the user opens the same folder again', async () => {
    const first = await open(host, 'laptop', 'shop', { project_origin: 'new' });
    expect(first.id).toMatch(/^proj_[0-9a-f]{12}$/);
    // The project can be shared although it has no repository: a new project gets 'vostrel' as its
    // provider, so it doesn't wait for a repository on GitHub.
    expect(first).toMatchObject({
      path: '/home/shop',
      project_origin: 'new',
      shareable: true,
      access_role: 'owner',
    });
    // The checkout replaces the one derived from the name, so this request names the shop folder
    // again. The stored name is kept, but the repository is added, because the host owns the
    // project.
    const again = await open(host, 'laptop', 'another name', {
      checkout: createTestCheckout('laptop', 'shop'),
      repository: repository('ann/shop'),
    });
    expect(again).toMatchObject({
      id: first.id,
      name: 'shop',
      checkout_binding_id: first.checkout_binding_id,
      repository_full_name: 'ann/shop',
    });
    // If a request contains no repository, the project keeps the stored one.
    expect((await open(host, 'laptop', 'shop')).repository_full_name).toBe('ann/shop');
    // The device is part of the lookup, so a folder with the same name on another computer gets a
    // project of its own.
    expect((await open(host, 'desk', 'shop')).id).not.toBe(first.id);
  });

  it('is returned without a folder path to a computer that doesn’t have the project’s folder', async () => {
    // The repository matters here: without one, can_download_project would be false on both
    // computers.
    const { id } = await open(host, 'laptop', 'paths', { repository: repository('ann/paths') });
    // By default, the request names no device and asks for the local view.
    const read = (headers = {}, query = '?local_view=true') =>
      host.json<Project>('GET', `/projects/${id}${query}`, undefined, headers);
    expect(await read(on('laptop'))).toMatchObject({
      path: '/home/paths',
      can_download_project: false,
      can_link_existing_folder: false,
    });
    // The desk has no checkout, so the files are missing there. The project has a repository, so
    // it can be downloaded or linked to an existing folder.
    expect(await read(on('desk'))).toMatchObject({
      path: null,
      checkout_binding_id: null,
      can_download_project: true,
      can_link_existing_folder: true,
    });
    // Without a device, the local view has no path, because the service can't tell whose folder to
    // show. Without the local view, the host's first checkout is used.
    expect((await read()).path).toBeNull();
    expect((await read({}, '')).path).toBe('/home/paths');
    // The laptop also holds folders from other tests, so the list is searched and not compared as
    // a whole.
    expect(await host.json('GET', '/projects/devices/laptop/checkouts')).toContainEqual(
      expect.objectContaining({ project_id: id, local_path: '/home/paths' }),
    );
  });

  it('can’t be linked to a folder that already belongs to another project', async () => {
    await open(host, 'laptop', 'taken');
    const { id } = await open(host, 'laptop', 'linking');
    const link = (folder: string) =>
      host.request('POST', `/chat/conversations/project-checkouts/${id}`, {
        checkout: createTestCheckout('laptop', folder),
        repository: null,
      });
    const refused = await link('taken');
    expect(refused.status).toBe(409);
    // The message names the project that has the folder, so that the user knows where to look.
    expect(await refused.json()).toMatchObject({
      error: { message: 'This folder is already linked to taken.' },
    });
    // The project already has the folder 'linking' on this laptop, so this request takes the path
    // for a moved project, and the checkout gets the new folder.
    expect(await (await link('free')).json()).toMatchObject({
      id: expect.any(String),
      project_id: id,
      device_id: 'laptop',
      origin_runtime_id: 'runtime-of-laptop',
      local_path: '/home/free',
    });
  });

  it('lets members work on the host’s computer until their membership ends', async () => {
    const project = await open(host, 'laptop', 'shared');
    // Subscribes before the guest is invited, because the first expected message is sent by the
    // invitation itself.
    const { heard, close } = await subscribeAndCollectMessages(
      service,
      guest,
      `chat:user:${guest.id}`,
    );
    await join(project);
    // The array has to match in length too, so the guest must not be a member of a project from an
    // earlier test. The path is null because the guest has no checkout, but the host's files make
    // the project shareable.
    expect(await guest.json('GET', '/projects?local_view=true')).toMatchObject([
      { id: project.id, access_role: 'member', path: null, shareable: true },
    ]);

    // This is the runtime ID in the host's checkout, so the service can recognize the laptop as
    // connected.
    const runtime = await connectRuntimeToTestService(service, host, 'runtime-of-laptop');
    const chat = await guest.json<{ id: string }>('POST', '/chat/conversations', {
      project_id: project.id,
      permission_mode: 'full_access',
    });
    // The guest has no folder, so the chat runs on the host's laptop and belongs to the host. The
    // guest asked for full access, but gets 'ask_first' on somebody else's computer.
    expect(chat).toMatchObject({
      access_role: 'collaborator',
      user_id: host.id,
      execution_binding_id: null,
      permission_mode: 'ask_first',
      host_runtime: {
        location: 'local',
        status: 'connected',
        device_id: 'laptop',
        runtime_id: 'runtime-of-laptop',
      },
    });
    runtime.close();

    // A chat that the guest didn't create. As a member, the guest still has to hear that it was
    // deleted.
    const deleted = await host.json<{ id: string }>('POST', '/chat/conversations', {
      project_id: project.id,
      checkout_binding_id: project.checkout_binding_id,
    });
    await host.json('DELETE', `/chat/conversations/${deleted.id}`);
    // Messages arrive separately from the response to the request, so the test has to wait for
    // them.
    await eventually(() =>
      expect(heard).toContainEqual({
        type: 'conversation.access_changed',
        action: 'revoked',
        conversation_id: deleted.id,
        project_id: project.id,
        access_role: 'collaborator',
      }),
    );

    await host.json('DELETE', `/projects/${project.id}/members/${guest.id}`);
    // For a former member, the chat looks as if it didn't exist.
    expect((await guest.request('GET', `/chat/conversations/${chat.id}`)).status).toBe(404);
    // Renamed after the guest was removed. The guest's invitation must still show 'shared', the
    // name at the time of the answer.
    await host.json('PATCH', `/projects/${project.id}`, { name: 'secret' });
    expect(await guest.json('GET', '/projects/invitations/notifications')).toMatchObject([
      { project_name: 'shared', status: 'accepted' },
    ]);
    await eventually(() => {
      const changes = heard.filter(({ type }) => type === 'project.access_changed');
      // The messages come from the invitation, the acceptance and the removal. A fourth one would
      // mean that the later change of name was also reported to the former member.
      expect(changes.map(({ action }) => action)).toEqual(['granted', 'granted', 'revoked']);
    });
    close();
  });

  it('keeps the chats of a member who leaves, but does not run that member’s waiting prompts', async () => {
    const project = await open(host, 'laptop', 'leaving');
    await join(project);
    // Gives the guest a folder of their own, so that the next chat runs on the guest's computer
    // and not on the host's.
    const { id: binding } = await guest.json<{ id: string }>(
      'POST',
      `/chat/conversations/project-checkouts/${project.id}`,
      { checkout: createTestCheckout('guest-laptop', 'leaving') },
    );
    const newChat = (caller: TestCaller, checkout_binding_id: string) =>
      caller.json<{ id: string }>('POST', '/chat/conversations', {
        project_id: project.id,
        checkout_binding_id,
        permission_mode: 'full_access',
      });
    const say = (caller: TestCaller, chat: { id: string }, command_id: string) =>
      caller.json('POST', `/agents/conversation-actors/${chat.id}/commands`, {
        command: { command_id, kind: 'send', content: `Do ${command_id}` },
      });
    const chat = await newChat(guest, binding);
    expect(chat).toMatchObject({ access_role: 'host', user_id: guest.id });
    // The worktree exists only on the guest's computer, so its path must not survive the move to
    // the host. The other value shows that the rest of the metadata is kept.
    await guest.json('PATCH', `/chat/conversations/${chat.id}/metadata`, {
      metadata: { git: { mode: 'worktree', worktree_path: '/home/guest/tree' }, kept: true },
    });
    const hosted = await newChat(host, project.checkout_binding_id);
    const away = await connectRuntimeToTestService(service, guest, 'runtime-of-guest-laptop');
    await say(guest, chat, 'begun');
    // Makes sure that the first prompt has started before the computer disconnects. The prompts
    // sent after that have to wait.
    await away.next('turn.start');
    away.close();
    await say(guest, chat, 'waiting');
    // The host also has a prompt waiting in the guest's chat, and the guest has one in the host's
    // chat. This covers both the chat that changes hands and the person who leaves.
    await say(host, chat, 'waiting-too');
    await say(guest, hosted, 'asked-of-owner');
    await say(host, hosted, 'own');

    await guest.json('DELETE', `/projects/${project.id}/membership`);
    const kept = await host.json<{ metadata: object }>('GET', `/chat/conversations/${chat.id}`);
    // The chat now belongs to the owner and is bound to the owner's folder. The full access that
    // the guest had chosen for their own computer is reset.
    expect(kept).toMatchObject({
      access_role: 'host',
      user_id: host.id,
      execution_binding_id: project.checkout_binding_id,
      permission_mode: 'ask_first',
    });
    // The git data is gone, and a mark says that work was left on another computer.
    expect(kept.metadata).toEqual({ kept: true, has_work_elsewhere: true });
    expect(await guest.json('GET', '/projects/devices/guest-laptop/checkouts')).toEqual([]);

    const runtime = await connectRuntimeToTestService(service, host, 'runtime-of-laptop');
    await say(host, chat, 'afterwards');
    // The two chats start independently, so the commands are sorted before they are compared. If a
    // prompt from before the departure were still waiting, it could take one of these two places;
    // of the earlier ones, only the host's prompt in the host's own chat may start.
    const begun = [await runtime.next('turn.start'), await runtime.next('turn.start')];
    expect(begun.map(({ command }) => command.command_id).sort()).toEqual(['afterwards', 'own']);
    await host.json('DELETE', `/projects/${project.id}`);
    // Deleting the project has to stop the turns that are still running on the computer.
    await runtime.next('turn.stop');
    runtime.close();
  });

  it('is left unchanged if joining or deleting it fails', async () => {
    const project = await open(host, 'laptop', 'whole');
    // The invitation itself succeeds, and accepting it fails when the membership is inserted. The
    // status was changed just before in the same transaction, so that change has to be undone.
    await service.refuseWrite('INSERT ON project_members', () =>
      expect(join(project)).rejects.toThrow('500'),
    );
    const pending = async () => {
      const path = '/projects/invitations/notifications';
      const invitations = await guest.json<{ status: string }[]>('GET', path);
      // The list also contains invitations that were answered in earlier tests.
      return invitations.filter(({ status }) => status === 'pending');
    };
    expect(await pending()).toMatchObject([{ project_name: 'whole' }]);

    // No runtime is connected yet, so the prompt sent to this chat waits.
    const chat = await host.json<{ id: string }>('POST', '/chat/conversations', {
      project_id: project.id,
    });
    await host.json('POST', `/agents/conversation-actors/${chat.id}/commands`, {
      command: { command_id: 'waiting', kind: 'send', content: 'Go on' },
    });
    // The deletion fails at the project, after the request has already begun to delete its
    // conversations.
    await service.refuseWrite('DELETE ON projects', async () => {
      expect((await host.request('DELETE', `/projects/${project.id}`)).status).toBe(500);
    });
    const runtime = await connectRuntimeToTestService(service, host, 'runtime-of-laptop');
    // The prompt still starts, which shows that the failed deletion removed neither the chat nor
    // its waiting work.
    expect((await runtime.next('turn.start')).command).toMatchObject({
      command_id: 'waiting',
      conversation_id: chat.id,
    });
    runtime.close();
    await host.json('DELETE', `/projects/${project.id}`);
    // Deleting the project also ends the invitation that was left pending above.
    expect(await pending()).toEqual([]);
  });
});

it('members without the project’s files can see whether the host is connected', async () => {
  const project = await open(host, 'den', 'den');
  await join(project);
  // Registers the device with the runtime ID that connects below.
  await host.json('PUT', '/projects/devices/den', { origin_runtime_id: 'runtime-of-den' });
  const seenBy = (caller: TestCaller) => caller.json('GET', `/projects/${project.id}`);
  // The guest has no checkout, and the host's one folder isn't connected, so the host is away.
  expect(await seenBy(guest)).toMatchObject({ is_host_away: true });
  // Nothing is connected for the host either, but the value describes somebody else's computer and
  // is false for the owner.
  expect(await seenBy(host)).toMatchObject({ is_host_away: false });
  const runtime = await connectRuntimeToTestService(service, host, 'runtime-of-den');
  expect(await seenBy(guest)).toMatchObject({ is_host_away: false });
  runtime.close();
  // The service notices the closed connection a little later, so the request is repeated until the
  // value changes.
  await eventually(async () => expect(await seenBy(guest)).toMatchObject({ is_host_away: true }));
});
