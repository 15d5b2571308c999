/*
 * Tests conversations from the outside, by sending HTTP requests to one test service that all
 * tests share. Two signed-in users, a host and a guest, play the parts, and tests stand in for the
 * desktop application or a runtime where its answers matter. Since data stays in the service
 * between tests, each test creates its own chats or projects and limits its counts to them. Only
 * the titles are tested by calling the function directly.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { connect, credsAuthenticator } from 'nats';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { eventually } from '../../../tests/eventually';
import {
  HostActionRequest,
  HostActionResponse,
} from '../../../vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { ORIGIN_RUNTIME_HEADER } from '../../runtime-link';
import {
  connectRuntimeToTestService,
  createTestCheckout,
  startTestService,
  subscribeAndCollectMessages,
  type TestCaller,
  type TestService,
} from '../test-service';
import { createTitleFromPrompt } from './conversation-title';

let service: TestService;
let host: TestCaller;
let guest: TestCaller;

beforeAll(async () => {
  service = await startTestService();
  host = await service.signIn('host');
  guest = await service.signIn('collaborator');
});
afterAll(() => service.close());

interface Chat {
  id: string;
  title: string | null;
  project_id: string | null;
}
/**
 * The part of the sidebar's answer that the tests read. A null cursor means that the section has
 * no further page.
 */
interface SidebarAnswer {
  sections: {
    kind: string;
    project_id: string | null;
    items: Chat[];
    total: number;
    next_cursor: string | null;
  }[];
  visible_conversation_counts: Record<string, number>;
}

/**
 * Goes through the real invitation. It accepts the first invitation in the guest's notifications,
 * so no other one may be waiting.
 */
async function letGuestJoin(project_id: string) {
  await host.json('POST', `/projects/${project_id}/members`, {
    email: 'collaborator@vostrel.localhost',
  });
  const [invitation] = await guest.json<{ invitation_id: string }[]>(
    'GET',
    '/projects/invitations/notifications',
  );
  await guest.json('POST', `/projects/invitations/${invitation?.invitation_id}/accept`);
}

/**
 * Creates a project on the host's "laptop" with `count` chats, and returns their IDs newest first.
 */
async function newProject(name: string, count: number) {
  const checkout = createTestCheckout('laptop', name);
  const project = await host.json<{ id: string; checkout_binding_id: string }>(
    'POST',
    '/projects',
    { name, checkout },
  );
  const chats: string[] = [];
  for (let n = 0; n < count; n += 1) {
    // Waits until the clock shows a new millisecond, so that the next chat gets a later time and is sorted correctly.
    const last = Date.now();
    // Gives way to the event loop on each turn, so the service can go on working during the wait.
    while (Date.now() === last) await nextTurn();
    const chat = await host.json<Chat>('POST', '/chat/conversations', {
      project_id: project.id,
      checkout_binding_id: project.checkout_binding_id,
    });
    // Adds to the front, because the sidebar also begins with the newest chat. With three chats,
    // `chats[2]` is the one created first.
    chats.unshift(chat.id);
  }
  return { id: project.id, chats };
}

/**
 * Gives undefined for a missing section, so that a comparison fails with a readable message
 * instead of an exception.
 */
const ids = (section: { items: Chat[] } | undefined) => section?.items.map((item) => item.id);
/**
 * The caller chooses the command's ID, so that a later command can refer to it.
 */
const say = (caller: TestCaller, chat: string, command_id: string, content: string) =>
  caller.json('POST', `/agents/conversation-actors/${chat}/commands`, {
    command: { command_id, kind: 'send', content },
  });

describe('the sidebar', () => {
  it('loads each section page by page, and contains the number of chats in each project', async () => {
    const shop = await newProject('shop', 5);
    const empty = await newProject('empty', 0);
    const read = (query: string) => host.json<SidebarAnswer>('GET', `/chat/sidebar?${query}`);

    // Five chats with a limit of 2 need three pages, of 2, 2 and 1. The ID `none` belongs to no
    // project.
    const first = await read(
      `limit=2&expanded_project_id=${shop.id}&expanded_project_id=${empty.id}&expanded_project_id=none`,
    );
    // The pinned section comes first, followed by the projects in the order of the query. An
    // unknown project still gets a section.
    expect(first.sections.map((section) => [section.kind, section.project_id])).toEqual([
      ['pinned', null],
      ['project', shop.id],
      ['project', empty.id],
      ['project', 'none'],
    ]);
    // Projects without chats must appear with 0 rather than be missing.
    expect(first.visible_conversation_counts).toEqual({ [shop.id]: 5, [empty.id]: 0, none: 0 });
    expect(first.sections[1]).toMatchObject({ total: 5 });

    // Collects the IDs of all pages, beginning with the page that came with the sidebar.
    const seen = [...(ids(first.sections[1]) ?? [])];
    let cursor = first.sections[1]?.next_cursor;
    while (cursor) {
      const next: SidebarAnswer = await read(`limit=2&cursor=${cursor}`);
      // A cursor loads only its own section, and the total stays 5 on every page.
      expect(next.sections).toHaveLength(1);
      expect(next.sections[0]).toMatchObject({ kind: 'project', project_id: shop.id, total: 5 });
      seen.push(...(ids(next.sections[0]) ?? []));
      cursor = next.sections[0]?.next_cursor;
    }
    // Comparing the whole list shows at once that no chat is skipped, repeated or out of order.
    expect(seen).toEqual(shop.chats);
    // A cursor that can't be read is an error, and doesn't silently start again at the first page.
    expect((await host.request('GET', '/chat/sidebar?cursor=broken')).status).toBe(422);
  });

  it('moves a pinned chat to the pinned section, and a chat with a new prompt to the top', async () => {
    const { id, chats } = await newProject('pins', 3);
    // The chats are sorted newest first, so the second is the middle one and the third the oldest.
    const [, middle, oldest] = chats;
    // The route answers with the new sidebar, which saves the tests a second request.
    const pin = (pinned: boolean) =>
      host.json<SidebarAnswer>('PUT', `/chat/conversations/${middle}/pin`, {
        pinned,
        expanded_project_ids: [id],
        pinned_project_id: id,
      });
    const pinned = await pin(true);
    expect(pinned.sections[0]).toMatchObject({ kind: 'pinned', project_id: id, total: 1 });
    expect(ids(pinned.sections[0])).toEqual([middle]);
    // The pinned chat leaves the project's section, yet still counts among the project's three
    // chats.
    expect(ids(pinned.sections[1])).toEqual([chats[0], oldest]);
    expect(pinned.visible_conversation_counts[id]).toBe(3);

    // The first prompt moves the oldest chat to the top and gives it its title, without the
    // Markdown and the second line.
    await say(host, String(oldest), 'wake', 'Fix the **login** page\nand more');
    // This prompt is canceled right away, after which the preview must show the earlier prompt
    // again.
    await say(host, String(oldest), 'hasty', 'Never mind');
    await host.json('POST', `/agents/conversation-actors/${oldest}/commands`, {
      command: { command_id: 'stop', kind: 'cancel', content: '', target_command_id: 'hasty' },
    });
    const after = await pin(false);
    expect(ids(after.sections[0])).toEqual([]);
    // Once unpinned, the middle chat returns to its place by time, which is now the last.
    expect(ids(after.sections[1])).toEqual([oldest, chats[0], middle]);
    expect(after.sections[1]?.items[0]).toMatchObject({
      title: 'Fix the login page',
      last_user_prompt_preview: expect.stringContaining('Fix the'),
    });
  });

  it('hides archived chats, which have a list of their own', async () => {
    const { id, chats } = await newProject('archive', 2);
    await host.json('PATCH', `/chat/conversations/${chats[0]}`, { status: 'archived' });
    const list = (query: string) =>
      host.json<{ conversations: Chat[]; total: number }>('GET', `/chat/conversations?${query}`);
    expect(await list(`status=archived&project_id=${id}`)).toMatchObject({
      conversations: [{ id: chats[0] }],
      total: 1,
    });
    // Without a status, the list contains active and archived chats. The total is 2 although the
    // limit allows only one row.
    expect((await list(`project_id=${id}&limit=1`)).total).toBe(2);
    const sidebar = await host.json<SidebarAnswer>(
      'GET',
      `/chat/sidebar?expanded_project_id=${id}`,
    );
    expect(ids(sidebar.sections[1])).toEqual([chats[1]]);
  });
});

describe('a conversation', () => {
  // The ID depends on both the user and the key, so a different key or a different user must lead
  // to a new chat.
  it('is created only once if the request is repeated', async () => {
    const ask = (caller: TestCaller, key: string) =>
      caller
        .request('POST', '/chat/conversations', {}, { 'Idempotency-Key': key })
        .then((answer) => answer.json() as Promise<Chat>);
    const { id } = await ask(host, 'one');
    expect((await ask(host, 'one')).id).toBe(id);
    expect((await ask(host, 'two')).id).not.toBe(id);
    expect((await ask(guest, 'one')).id).not.toBe(id);
  });

  it('notifies clients once of each change, and includes the status only if the status has changed', async () => {
    // Listens before the chat is created, so that the message about its creation is heard too.
    const { heard, close } = await subscribeAndCollectMessages(
      service,
      host,
      `chat:user:${host.id}`,
    );
    const { id } = await host.json<Chat>('POST', '/chat/conversations', {});
    for (const change of [{ status: 'archived' }, { title: 'Old' }]) {
      await host.json('PATCH', `/chat/conversations/${id}`, change);
    }
    // Messages arrive some time after the HTTP answer, so the test waits for the last one before
    // it counts.
    await eventually(() =>
      expect(heard.at(-1)).toMatchObject({ conversation_id: id, title: 'Old' }),
    );
    // The change of title concerns a chat that is already archived, and its message must not
    // repeat that status.
    expect(heard.filter(({ status }) => status === 'archived')).toHaveLength(1);
    await host.json('PATCH', `/chat/conversations/${id}`, { status: 'active', title: 'Anew' });
    await eventually(() => expect(heard.at(-1)).toMatchObject({ title: 'Anew' }));
    const told = heard.filter(({ conversation_id }) => conversation_id === id);
    // One message each for the creation, the archiving, the title alone, and the last request,
    // whose two changes share a message.
    expect(told.map(({ status }) => status)).toEqual(['active', 'archived', undefined, 'active']);
    close();
  });

  it('merges new metadata with the existing one, up to the size limit', async () => {
    const { id } = await host.json<Chat>('POST', '/chat/conversations', {});
    const patch = (metadata: unknown) =>
      host.request('PATCH', `/chat/conversations/${id}/metadata`, { metadata });
    await patch({ git: { branch: 'main', mode: 'local' }, pull_request: { number: 1 } });
    // Replaces the whole `git` object, so `mode` disappears with the old one, and null removes the
    // pull request.
    const merged = await (await patch({ git: { branch: 'next' }, pull_request: null })).json();
    expect(merged).toMatchObject({ id, metadata: { git: { branch: 'next' } } });
    // `toMatchObject` would accept leftover keys. Only this exact comparison shows that they are
    // gone.
    expect((merged as { metadata: object }).metadata).toEqual({ git: { branch: 'next' } });
    // Each "ä" counts as six characters and the rest of the JSON takes 40. So 2,700 of them give
    // 16,240, which is below the limit of 16,384, while 2,800 give 16,840.
    expect((await patch({ worktrees: 'ä'.repeat(2700) })).status).toBe(200);
    expect((await patch({ worktrees: 'ä'.repeat(2800) })).status).toBe(422);
  });

  it('can be shared by e-mail address or link until the invitation is revoked', async () => {
    const { id } = await host.json<Chat>('POST', '/chat/conversations', {});
    const base = `/chat/conversations/${id}`;
    const { invite_url } = await host.json<{ invite_url: string }>('POST', `${base}/share-link`);
    // The token is the last part of the link's path.
    const token = invite_url.split('/').at(-1);
    const open = async () => (await fetch(invite_url, { method: 'POST' })).text();
    expect(await (await fetch(invite_url)).text()).toContain('Open in Vostrel');
    // Nothing holds a lease yet, so the service has no application to which it could pass the
    // invitation.
    expect(await open()).toContain('Vostrel is not running');
    // The open response stands for a running application. The service writes to it line by line
    // for as long as it is read.
    const lease = await fetch(`${new URL(invite_url).origin}/lease?application`);
    const lines = lease.body?.pipeThrough(new TextDecoderStream()).getReader();
    // Skips the first chunk, which arrives before any invitation is opened.
    await lines?.read();
    expect(await open()).toContain('Invitation opened in Vostrel');
    expect(JSON.parse((await lines?.read())?.value ?? '')).toEqual({ invitation: token });
    await lines?.cancel();
    const preview = () => guest.json('GET', `/chat/invite/${token}/preview`);
    const seen = { host_display_name: 'Host', status: 'active' };
    // The link alone shows the host's name but not the e-mail address, which appears only after
    // the guest is invited.
    expect(await preview()).toMatchObject({ ...seen, host_email: null });
    const join = () => guest.request('POST', `/chat/invite/${token}/join`);
    // Knowing the link isn't enough to join: the guest must also have been invited.
    const refused = await join();
    expect(refused.status).toBe(403);
    expect(await refused.text()).toContain('not invited');

    // Sends the same key each time, so the second call must return the first result. The capital
    // letter in the address checks that addresses are normalized.
    const send = () =>
      host.json<{ results: unknown[] }>(
        'POST',
        `${base}/invitation-notifications`,
        { emails: ['Collaborator@vostrel.localhost', 'else@example.com'], message: 'Hi' },
        { 'Idempotency-Key': 'invite-email:1' },
      );
    const sent = await send();
    // One address that fails doesn't stop the invitation to the other.
    expect(sent.results).toMatchObject([
      { recipient_email_normalized: 'collaborator@vostrel.localhost', status: 'sent' },
      { status: 'failed', error_code: 'email_not_sent' },
    ]);
    expect(await send()).toEqual(sent);
    // The guest has access as soon as the invitation is sent, even before joining through the
    // link.
    expect(await guest.json('GET', base)).toMatchObject({
      access_role: 'collaborator',
      is_shared: true,
      host_profile: { display_name: 'Host', email: 'host@vostrel.localhost' },
    });
    expect(await preview()).toMatchObject({ ...seen, host_email: 'host@vostrel.localhost' });
    expect(await (await join()).json()).toEqual({ conversation_id: id });

    const { allowlist } = await host.json<{
      allowlist: { id: string; email_normalized: string }[];
    }>('GET', `${base}/collaboration`);
    const entry = allowlist.find(({ email_normalized }) => email_normalized.startsWith('collab'));
    await host.json('DELETE', `${base}/invite-allowlist/${entry?.id}`);
    // Revoking the entry takes away access to the chat and also the right to join again with the
    // same link.
    expect((await guest.request('GET', base)).status).toBe(404);
    expect((await join()).status).toBe(403);
    // A title given after the removal must stay hidden from the guest, who sees a general one
    // instead.
    await host.json('PATCH', base, { title: 'His notice' });
    expect(await preview()).toMatchObject({ ...seen, title: 'Shared conversation' });
  });
});

describe('a chat on another person’s computer', () => {
  it('gets a new worktree there, unless the chat has moved elsewhere in the meantime', async () => {
    const { id: project_id, checkout_binding_id: checkout_id } = await host.json<{
      id: string;
      checkout_binding_id: string;
    }>('POST', '/projects', {
      name: 'members',
      checkout: createTestCheckout('studio', 'members'),
    });
    await letGuestJoin(project_id);
    const runtime_id = 'runtime-of-studio';
    // Connects a runtime for the host, since actions on the host's computer are addressed to a
    // runtime.
    const runtime = await connectRuntimeToTestService(service, host, runtime_id);
    const { subject, credentials, servers } = await host.json<{
      subject: string;
      credentials: string;
      servers: string[];
    }>('POST', '/chat/host-actions/nats-credentials', { runtime_id, generation: 1 });
    // Plays the desktop application, which receives the host actions through NATS.
    const desktop = await connect({
      servers,
      authenticator: credsAuthenticator(new TextEncoder().encode(credentials)),
    });

    // Lets the guest create a chat and request a worktree for it, answers as the desktop with
    // `result`, and returns the chat. `meanwhile` runs after the request has arrived but before it
    // is answered.
    async function provide(result: Record<string, unknown>, meanwhile = async (_: string) => {}) {
      const { id } = await guest.json<Chat>('POST', '/chat/conversations', { project_id });
      // The subscription ends after one message, so a later call isn't answered by the handler of
      // an earlier one.
      desktop.subscribe(subject, {
        max: 1,
        async callback(_error, message) {
          const { actionId, expectedRuntime } = HostActionRequest.decode(message.data);
          await meanwhile(id);
          // Repeats the request's action and runtime, so that the answer can be matched to the
          // request.
          const answer = { actionId, expectedRuntime, completedAt: new Date() };
          message.respond(
            HostActionResponse.encode({ ...answer, outcome: { $case: 'result', result } }).finish(),
          );
        },
      });
      // Makes sure that the server knows the subscription before the action is requested.
      // Otherwise the request could find nobody to answer it.
      await desktop.flush();
      await guest.json('POST', `/chat/conversations/${id}/host-operations/execute`, {
        action_id: `provision-${id}`,
        operation_name: 'project.provision_worktree',
      });
      return guest.json<{ metadata: object }>('GET', `/chat/conversations/${id}`);
    }
    const made = { workspace_path: '/home/tree', workspace_repo_root: '/home/members' };
    expect(await provide({ ...made, checkout_id })).toMatchObject({
      execution_binding_id: checkout_id,
      metadata: { git: { worktree_path: '/home/tree', repo_root: '/home/members' } },
    });
    // Without a checkout in the result, no binding is stored, but the worktree's path still
    // becomes the workspace.
    expect(await provide(made)).toMatchObject({
      execution_binding_id: null,
      host_runtime: { workspace_path: '/home/tree' },
    });
    // Moves the chat to the computer "desk" while "studio" is still preparing the worktree.
    const moved = await provide({ ...made, checkout_id }, async (id) => {
      const desk = await host.json<{ id: string }>(
        'POST',
        `/chat/conversations/project-checkouts/${project_id}`,
        { checkout: createTestCheckout('desk', 'members') },
      );
      await host.json('POST', `/agents/conversation-actors/${id}/recover-host`, {
        checkout_binding_id: desk.id,
      });
    });
    expect(moved).toMatchObject({ host_runtime: { device_id: 'desk' } });
    // The late result belongs to the old computer, so none of its paths may end up in the chat.
    expect(moved.metadata).toEqual({});
    // A new chat goes to "studio", whose runtime is connected, although the checkout on "desk" was
    // added later.
    expect(await guest.json('POST', '/chat/conversations', { project_id })).toMatchObject({
      host_runtime: { device_id: 'studio' },
    });
    // Counts the chats that a user sees. A chat without a title or prompt is listed only for the user who created it.
    const listedFor = async (caller: TestCaller) => {
      const query = `/chat/conversations?project_id=${project_id}`;
      return (await caller.json<{ total: number }>('GET', query)).total;
    };
    // The guest has created four chats, three through `provide` and one just now. None has a title
    // or prompt, so the host sees none of them.
    expect([await listedFor(guest), await listedFor(host)]).toEqual([4, 0]);
    const { id: asked } = await guest.json<Chat>('POST', '/chat/conversations', { project_id });
    await say(guest, asked, 'first', 'Good day');
    expect(await listedFor(host)).toBe(1);
    // A second runtime of the host, which has no part in these chats but must also hear that the
    // guest has left.
    const idle = await connectRuntimeToTestService(service, host, 'runtime-of-attic');
    await guest.json('DELETE', `/projects/${project_id}/membership`);
    for (const told of [runtime, idle]) {
      expect(await told.next('guest.left')).toMatchObject({ user_id: guest.id });
    }
    await desktop.close();
    for (const told of [runtime, idle]) told.close();
  });
});

describe('a person who is removed from a chat', () => {
  it('loses the prompts that are still waiting in the chat', async () => {
    const { id } = await host.json<Chat>('POST', '/chat/conversations', {});
    const base = `/chat/conversations/${id}`;
    await host.json('POST', `${base}/invite-allowlist`, {
      emails: ['collaborator@vostrel.localhost'],
    });
    // Registers a device whose runtime never connects, so that the prompts in this chat keep
    // waiting.
    await host.json('PUT', '/projects/devices/away', { origin_runtime_id: 'runtime-away' });
    const command = { command_id: 'own', kind: 'send', content: 'Begin' };
    await host.json(
      'POST',
      `/agents/conversation-actors/${id}/commands`,
      { command },
      { [ORIGIN_RUNTIME_HEADER]: 'runtime-away' },
    );
    await say(guest, id, 'his', 'Delete everything');
    await host.json('DELETE', `${base}/collaborators/${guest.id}`);
    const path = `/agents/conversation-actors/${id}/projection`;
    // Only the removed person's prompt is canceled. The host's own prompt, which was sent before
    // it, goes on waiting.
    expect(await host.json('GET', path)).toMatchObject({
      commands: [{ state: 'pending' }, { state: 'canceled' }],
      control: { pending_command_ids: ['own'] },
    });
  });

  it('gets a 404 response when repeating their own request to create the chat', async () => {
    const { id: project_id } = await newProject('left', 0);
    await letGuestJoin(project_id);
    const make = (body: object) =>
      guest.request('POST', '/chat/conversations', body, { 'Idempotency-Key': 'his' });
    const { id } = (await (await make({ project_id })).json()) as Chat;
    await say(guest, id, 'first', 'Good day');
    await host.json('DELETE', `/projects/${project_id}/members/${guest.id}`);
    // Written after the removal, so it must not reach the guest through the title, the preview or
    // any other field.
    await say(host, id, 'later', 'What do we pay him?');
    // The second body leaves out the project, so a check of the project's membership alone
    // wouldn't stop it.
    for (const body of [{ project_id }, {}]) {
      const answer = await make(body);
      // Compares the status and the text together, so that a failure shows what the answer
      // contained.
      expect([answer.status, await answer.text()]).toEqual([
        404,
        expect.not.stringContaining('pay'),
      ]);
    }
  });
});

describe('an invitation', () => {
  it('is not stored at all if one of its database records cannot be written', async () => {
    const { id } = await host.json<Chat>('POST', '/chat/conversations', {});
    const base = `/chat/conversations/${id}`;
    const emails = ['else@example.com', 'collaborator@vostrel.localhost'];
    // Lets the writing of collaborators fail while the callback runs. Both ways of inviting must
    // then undo everything else they have written.
    await service.refuseWrite('INSERT ON conversation_collaborators', async () => {
      for (const way of ['invite-allowlist', 'invitation-notifications']) {
        expect((await host.request('POST', `${base}/${way}`, { emails })).status).toBe(500);
      }
    });
    // Read after writes work again, so that empty lists show what was really stored.
    expect(await host.json('GET', `${base}/collaboration`)).toMatchObject({
      allowlist: [],
      collaborators: [],
    });
    expect(await host.json('GET', `${base}/invitation-notifications`)).toEqual([]);
  });
});

describe('the title of a chat', () => {
  // Lines without letters or digits, such as `---` and `***`, are passed over if a later line has
  // some. Asterisks in file patterns and calculations stay, while those that mark emphasis go. The
  // last title has 59 characters plus the ellipsis, which is exactly the limit of 60.
  it.each([
    ['\n\n## Fix the build\nIt fails', 'Fix the build'],
    ['   \n- \n', null],
    ['* **Why** is `SELECT * FROM a` *so **very** slow*?', 'Why is SELECT * FROM a so very slow?'],
    ['*.ts and lib/\\*.js, not 2 ** 3 or *.css', '*.ts and lib/\\*.js, not 2 ** 3 or *.css'],
    ['***\n`*.ts` and `*.js`', '*.ts and *.js'],
    ['See [the plan](<my plan.md>) and <https://a.b/c_d>', 'See the plan and https://a.b/c_d'],
    ['---\nname: __init__', 'name: __init__'],
    [
      'Explain how the scheduler decides which of the waiting jobs is started next, please',
      'Explain how the scheduler decides which of the waiting jobs…',
    ],
  ])('is derived from %j', (prompt, title) => expect(createTitleFromPrompt(prompt)).toBe(title));
});
