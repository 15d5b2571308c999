/*
 * Tests over real HTTP who may use the cloud service's endpoints. Tables of requests are replayed
 * by a stranger, by a caller without a token and by the owner, so that a new endpoint needs just
 * one more row. Further tests cover what an invited member may not change, requests whose body
 * arrives after the state has changed, and the filtering by origin. They all share one running
 * service and two signed-in users, so each test creates its own project or conversation.
 */
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import {
  createTestCheckout,
  startTestService,
  type TestCaller,
  type TestService,
} from './test-service';

let service: TestService;
let host: TestCaller;
/**
 * Signed in as a collaborator, but a stranger to whatever the host creates until a test invites
 * this user.
 */
let other: TestCaller;

beforeAll(async () => {
  service = await startTestService();
  host = await service.signIn('host');
  other = await service.signIn('collaborator');
});
afterAll(() => service.close());

/**
 * The path and body may contain a one-letter placeholder for the real ID. Without an expected
 * status, any successful status will do.
 */
type Endpoint = [method: string, path: string, body?: unknown, expected?: number];

const checkout = createTestCheckout('laptop', 'shop');

/**
 * The order matters: the last row deletes the project, so a row after it would no longer find one.
 * The 409 for giving up the membership is the answer that the project's creator gets.
 */
const PROJECT: Endpoint[] = [
  ['GET', '/projects/P'],
  ['GET', '/projects/P?local_view=true'],
  ['PATCH', '/projects/P?local_view=true', { name: 'Shop' }],
  ['GET', '/projects/P/memberships'],
  ['POST', '/projects/P/members', { email: 'somebody@example.com' }],
  ['DELETE', '/projects/P/members/nobody', undefined, 404],
  ['DELETE', '/projects/P/invitations/none', undefined, 404],
  ['POST', '/projects/P/open-in-finder', undefined, 501],
  ['GET', '/projects/P/foundation-policy'],
  [
    'PUT',
    '/projects/P/foundation-exception',
    { source_user_message_id: 'm', requested_library_or_stack: null, reason: 'r' },
  ],
  ['POST', '/chat/conversations/project-checkouts/P', { checkout, repository: null }],
  ['POST', '/chat/conversations', { project_id: 'P' }],
  ['DELETE', '/projects/P/membership', undefined, 409],
  ['DELETE', '/projects/P'],
];

const command = { command_id: 'c1', kind: 'send', content: 'Hello' };
const attachment = `att_${'0'.repeat(32)}`;
const hash = 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855';

/** The endpoints whose path contains a conversation's ID. */
const CONVERSATION: Endpoint[] = [
  ['GET', '/chat/conversations/C'],
  ['PATCH', '/chat/conversations/C', { title: 'Hello' }],
  ['PATCH', '/chat/conversations/C/metadata', { metadata: {} }],
  ['PUT', '/chat/conversations/C/pin', { pinned: true, expanded_project_ids: [] }],
  ['GET', '/chat/conversations/C/host-avatar', undefined, 404],
  ['GET', '/chat/conversations/C/messages'],
  ['GET', '/chat/conversations/C/messages/none/around', undefined, 404],
  ['GET', '/chat/conversations/C/participants'],
  ['GET', '/chat/conversations/C/collaboration'],
  ['POST', '/chat/conversations/C/share-link'],
  ['POST', '/chat/conversations/C/invite-allowlist', { emails: ['a@example.com'] }],
  ['DELETE', '/chat/conversations/C/invite-allowlist/none', undefined, 404],
  ['DELETE', '/chat/conversations/C/collaborators/nobody', undefined, 404],
  ['GET', '/chat/conversations/C/invitation-notifications'],
  ['POST', '/chat/conversations/C/invitation-notifications', { emails: ['a@example.com'] }],
  ['POST', '/chat/conversations/C/invitation-notifications/none/resend', undefined, 404],
  [
    'POST',
    '/chat/conversations/C/host-operations/execute',
    { action_id: 'a', operation_name: 'git.status' },
  ],
  ['GET', '/chat/conversations/C/attachments'],
  ['POST', '/chat/conversations/C/attachments/preflight', { attachment_ids: [] }],
  [
    'POST',
    '/chat/conversations/C/attachments/uploads',
    { filename: 'a', size: 0, mime_type: 'text/plain', content_hash: hash },
  ],
  [
    'POST',
    `/chat/conversations/C/attachments/uploads/${attachment}/complete`,
    { attachment_id: attachment, content_hash: hash },
    409,
  ],
  ['GET', `/chat/conversations/C/attachments/by-id/${attachment}/content`, undefined, 404],
  ['DELETE', `/chat/conversations/C/attachments/${attachment}`],
  ['POST', '/agents/conversation-actors/C/commands', { command }],
  ['GET', '/agents/conversation-actors/C/projection?limit=5'],
  ['GET', '/agents/conversation-actors/C/revision'],
  ['POST', '/agents/conversation-actors/C/recover-host', { checkout_binding_id: 'none' }, 404],
  ['GET', '/agents/conversations/C/delegations'],
  [
    'POST',
    '/agents/conversations/C/delegations',
    { id: 'r', request_turn_id: 't', asked_by_command_id: 't', title: 'Look', task: 'Look' },
    422,
  ],
  ['POST', '/agents/conversations/C/delegations/none/cancel', undefined, 404],
  ['GET', '/agents/chat/C/context-usage'],
  ['GET', '/runtime-handoff/C/status'],
  ['POST', '/runtime-handoff/C/start', {}, 409],
  ['POST', '/runtime-handoff/C/resume-local', {}, 409],
  ['POST', '/runtime-handoff/C/retry-recovery', {}, 409],
  ['POST', '/runtime-handoff/C/wake', undefined, 409],
  ['GET', '/runtime-handoff/C/activity', undefined, 409],
  ['POST', '/runtime-handoff/C/activity', undefined, 409],
  ['DELETE', '/chat/conversations/C'],
];

/**
 * Strangers must get one of these codes even with status 403, so that the reply doesn't reveal
 * that the project or conversation exists.
 */
const NOTHING_FOUND = /^(project_not_found|conversation_not_found)$/;

/**
 * Sends each request three times, with the owner last. Because of this order, the stranger and the
 * caller without a token are tested while the target still exists, even for the row in which the
 * owner deletes it.
 */
async function checkAccess(endpoints: Endpoint[], letter: string, id: string) {
  // Only the first quoted placeholder is replaced, so `{ project_id: 'P' }` gets the real ID while
  // a longer string that contains the letter stays as it is. An undefined body is returned early,
  // because `JSON.stringify` gives no string for it.
  const named = (value: unknown) =>
    value === undefined
      ? undefined
      : JSON.parse(JSON.stringify(value).replace(`"${letter}"`, `"${id}"`));
  for (const [method, pattern, body, expected] of endpoints) {
    // The match is case-sensitive and takes the first hit: in `/projects/P/members`, `/P` skips
    // `/projects` and matches the second segment.
    const path = pattern.replace(`/${letter}`, `/${id}`);
    const headers = { 'X-Vostrel-Attachment-Id': attachment };
    const stranger = await other.request(method, path, named(body), headers);
    expect([403, 404], `${method} ${pattern} for a stranger`).toContain(stranger.status);
    const refusal = (await stranger.json()) as { error_code: string };
    expect(refusal.error_code, `${method} ${pattern} for a stranger`).toMatch(NOTHING_FOUND);

    // This request has no body either, so the 401 has to come before any complaint about missing
    // input.
    const nobody = await fetch(service.address + path, { method });
    expect(nobody.status, `${method} ${pattern} without a token`).toBe(401);

    const member = await host.request(method, path, named(body), headers);
    const text = await member.text();
    // The response text is part of the message, because a status alone rarely tells which check
    // failed.
    if (expected) expect(member.status, `${method} ${pattern}: ${text}`).toBe(expected);
    else expect(member.ok, `${method} ${pattern}: ${member.status} ${text}`).toBe(true);
    // A row that expects 404 would also pass if the owner were denied the project itself. This
    // makes sure that the missing thing is the member, invitation or other item named further
    // along the path.
    expect(text, `${method} ${pattern}`).not.toMatch(/"(project|conversation)_not_found"/);
  }
}

describe('access checks', () => {
  it('let members use every endpoint of a project, and hide the project from everyone else', async () => {
    const project = await host.json<{ id: string }>('POST', '/projects', {
      name: 'Shop',
      checkout,
    });
    await checkAccess(PROJECT, 'P', project.id);
  });

  it('let participants use every endpoint of a conversation, and hide the conversation from everyone else', async () => {
    const conversation = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    await checkAccess(CONVERSATION, 'C', conversation.id);
  });

  it('let only the owner change a project or the owner’s own chats', async () => {
    const project = await host.json<{ id: string }>('POST', '/projects', {
      name: 'Tools',
      checkout: createTestCheckout('laptop', 'tools'),
    });
    await host.json('POST', `/projects/${project.id}/members`, {
      email: 'collaborator@vostrel.localhost',
    });
    // The invited user learns the invitation's ID from their own notifications and must accept it
    // before the membership counts.
    const [invitation] = await other.json<{ invitation_id: string }[]>(
      'GET',
      '/projects/invitations/notifications',
    );
    await other.json('POST', `/projects/invitations/${invitation?.invitation_id}/accept`);
    const chat = await host.json<{ id: string }>('POST', '/chat/conversations', {
      project_id: project.id,
    });
    // The expected status is 403 here, not a "not found" error as for strangers, because a member
    // already knows that the project and the chat exist.
    const refused: Endpoint[] = [
      ['PATCH', `/projects/${project.id}`, { name: 'Mine' }],
      ['DELETE', `/projects/${project.id}`],
      ['POST', `/projects/${project.id}/members`, { email: 'a@example.com' }],
      ['DELETE', `/projects/${project.id}/members/${host.id}`],
      ['PATCH', `/chat/conversations/${chat.id}`, { permission_mode: 'full_access' }],
      ['PATCH', `/chat/conversations/${chat.id}/metadata`, { metadata: { git: null } }],
      ['DELETE', `/chat/conversations/${chat.id}`],
      ['POST', `/chat/conversations/${chat.id}/share-link`],
    ];
    for (const [method, path, body] of refused) {
      expect((await other.request(method, path, body)).status, `${method} ${path}`).toBe(403);
    }
    // Reading still works, which shows that the refusals concern the changes and not the chat as a
    // whole, and that the refused deletion had no effect.
    expect((await other.request('GET', `/chat/conversations/${chat.id}`)).status).toBe(200);
  });
});

/** Sends the headers of a request. The returned function sends the body. */
async function beginRequest(caller: TestCaller, method: string, path: string, body: unknown) {
  // The body is serialized up front, because the headers announce its length in bytes, which
  // differs from the string's length for non-ASCII text.
  const text = JSON.stringify(body);
  const sent = request(service.address + path, {
    method,
    headers: {
      Authorization: `Bearer ${caller.token}`,
      'Content-Length': Buffer.byteLength(text),
      Expect: '100-continue',
    },
  });
  // The listener is attached before anything is sent, so that an early response isn't missed.
  const answered = once(sent, 'response');
  // Node otherwise holds the headers back until the first part of the body is written or the
  // request ends.
  sent.flushHeaders();
  // The `continue` event means that the server has answered the headers and is ready for the body.
  // What the test does next therefore happens between the two.
  await once(sent, 'continue');
  return async () => {
    sent.end(text);
    const [answer] = (await answered) as [IncomingMessage];
    // Draining the unread body lets the connection finish, since only the status is of interest.
    answer.resume();
    return answer.statusCode;
  };
}

describe('a request with a slow body', () => {
  it('is refused if its sender lost access while the body was being sent', async () => {
    const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    const chat = `/chat/conversations/${id}`;
    await host.json('POST', `${chat}/invite-allowlist`, {
      emails: ['collaborator@vostrel.localhost'],
    });
    const finish = await beginRequest(other, 'POST', `/agents/conversation-actors/${id}/commands`, {
      command,
    });
    // Access is withdrawn after the headers were sent. A service that checked access only on their
    // arrival would still accept the command.
    await host.json('DELETE', `${chat}/collaborators/${other.id}`);
    expect(await finish()).toBe(404);
  });

  it('does not overwrite changes that other requests make while its body is still arriving', async () => {
    const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    // Each case lists the slow change, the quick change and the state that must result from both.
    const cases = [
      [
        'PATCH',
        `/chat/conversations/${id}/metadata`,
        { metadata: { slow: 1 } },
        { metadata: { quick: 1 } },
        { metadata: { slow: 1, quick: 1 } },
      ],
      [
        'PUT',
        '/auth/me/preferences',
        { goal: 'slow' },
        { work_profile: 'quick' },
        { preferences: { goal: 'slow', work_profile: 'quick' } },
      ],
    ] as const;
    // The quick change is complete before the slow body is sent. If the service had read the
    // stored values on arrival of the slow headers and merged into those, `quick: 1` would be lost
    // and only `slow: 1` would remain.
    for (const [method, path, slow, quick, both] of cases) {
      const finish = await beginRequest(host, method, path, slow);
      await host.json(method, path, quick);
      expect(await finish()).toBe(200);
      // Metadata is read back as part of the conversation, so the suffix is dropped; the path of
      // the preferences contains no such suffix and stays unchanged.
      expect(await host.json('GET', path.replace('/metadata', ''))).toMatchObject(both);
    }
  });
});

describe('the check of a request’s origin', () => {
  it('refuses a cross-site request even if the request has no Origin header', async () => {
    // Browsers leave out `Origin` in a `no-cors` GET request, so `Sec-Fetch-Site` is the only sign
    // here that another site sent it.
    const headers = { 'Sec-Fetch-Site': 'cross-site', 'Sec-Fetch-Mode': 'no-cors' };
    expect((await fetch(`${service.address}/lease`, { headers })).status).toBe(403);
  });

  const send = (headers: Record<string, string>, method = 'GET') =>
    fetch(`${service.address}/auth/providers`, { method, headers });

  it('accepts requests from Vostrel’s own pages and refuses those from other pages', async () => {
    const ours = await send({ Origin: 'https://app.vostrel.localhost' });
    expect(ours.status).toBe(200);
    expect(ours.headers.get('access-control-allow-origin')).toBe('https://app.vostrel.localhost');
    // Without this header, a script on the page couldn't read the named response header across
    // origins.
    expect(ours.headers.get('access-control-expose-headers')).toContain('X-Vostrel-PDF-Pages');
    // The list includes the literal `null`, which browsers send for opaque origins such as
    // sandboxed frames, and a host that merely starts with the accepted one, which a prefix
    // comparison would let through.
    for (const origin of [
      'https://evil.example',
      'null',
      'http://localhost:3000',
      'https://app.vostrel.localhost.evil.example',
    ]) {
      // `OPTIONS` stands for the preflight request, which has to be refused like the actual one.
      for (const method of ['GET', 'OPTIONS', 'POST']) {
        const refused = await send({ Origin: origin }, method);
        expect(refused.status, `${method} from ${origin}`).toBe(403);
        expect(refused.headers.get('access-control-allow-origin')).toBeNull();
      }
    }
  });
});
