/*
 * Runs PermissionRequests with a fake event stream that only records events, so that a test can
 * answer requests by their ID. The tests cover how far a permanent permission reaches, what
 * revokes it and when it isn't stored. An ask that is already permitted resolves without a
 * request; otherwise it stays pending until it is settled.
 */
import { expect, it } from 'vitest';
import type { EventStream, RuntimeEventRecord } from '../event-stream';
import { type PermissionQuestion, PermissionRequests } from './permission-requests';

const question: PermissionQuestion = {
  conversationId: 'chat',
  projectPath: '/shop',
  toolName: 'run',
  toolInput: {},
  description: 'Run',
  target: '',
  command: 'ls',
  reach: 'anywhere',
  subject: 'ls',
  reason: '',
  guest: null,
};

it('a permanent permission for a chat also allows all open requests for the same permission', async () => {
  const asked: RuntimeEventRecord[] = [];
  const events = { emit: (event: RuntimeEventRecord) => void asked.push(event) };
  const permissions = new PermissionRequests(events as EventStream);
  const { signal } = new AbortController();
  const open = () => permissions.listOpenQuestions().map(({ target }) => target);
  const ask = (target: string, change: Partial<PermissionQuestion> = {}) =>
    permissions.ask({ ...question, target, ...change }, signal);
  const same = [ask('first'), ask('second')];
  // Each of these differs from the permission granted below: another subject, an empty one, or
  // another chat.
  void ask('other command', { subject: 'rm' });
  void ask('each time', { subject: '' });
  void ask('other chat', { conversationId: 'other' });
  // Without a guest or details to look up, ask registers its request before it first waits, so all
  // five are already open.
  expect(open()).toHaveLength(5);
  permissions.respond(String(asked[0]?.requestId), true, '', 'allow_thread');
  expect(await Promise.all(same)).toEqual([{ allowed: true }, { allowed: true }]);
  expect(open()).toEqual(['other command', 'each time', 'other chat']);
});

it('choosing a permission mode revokes the chat’s permanent permissions, even if the mode stays the same', async () => {
  const asked: RuntimeEventRecord[] = [];
  const events = { emit: (event: RuntimeEventRecord) => void asked.push(event) };
  const permissions = new PermissionRequests(events as EventStream);
  const { signal } = new AbortController();
  const ask = (conversationId = 'chat') => permissions.ask({ ...question, conversationId }, signal);
  const allow = async () => {
    const answer = ask();
    const [open] = permissions.listOpenQuestions();
    permissions.respond(String(open?.requestId), true, '', 'allow_project');
    expect(await answer).toEqual({ allowed: true });
  };
  permissions.setMode('chat', 'ask_first');
  await allow();
  permissions.setMode('chat', 'ask_first');
  // Setting the same mode again has revoked nothing, so this resolves by itself; a pending request
  // would hang the test.
  await ask();
  permissions.chooseMode('chat', 'ask_first');
  // The project permission still covers another chat, because a revocation is recorded for one
  // conversation only.
  await ask('other chat');
  await allow();
  await ask();
  // The latest grant is decision 3 and these two mode changes are 4 and 5, so the grant is older
  // and no longer counts.
  permissions.setMode('chat', 'full_access');
  permissions.setMode('chat', 'ask_first');
  void ask();
  expect(permissions.listOpenQuestions()).toHaveLength(1);
});

it('if a collaborator leaves just before the host grants them a permanent permission, the permission isn’t saved', async () => {
  const asked: RuntimeEventRecord[] = [];
  const events = { emit: (event: RuntimeEventRecord) => void asked.push(event) };
  const permissions = new PermissionRequests(events as EventStream);
  const guest = { id: 'bob', hadLeft: false, findName: async () => 'Bob' };
  const allow = async (leave = () => {}) => {
    const answer = permissions.ask({ ...question, guest }, new AbortController().signal);
    // The guest's name is looked up first, so the request is emitted later. Until then, the last
    // event may be the previous settlement.
    await expect.poll(() => asked.at(-1)?.type).toBe('sidecar.permission_request');
    leave();
    permissions.respond(String(asked.at(-1)?.requestId), true, '', 'allow_project');
    expect(await answer).toEqual({ allowed: true });
  };
  // Leaving marks the open request as counting once, so the answer allows this call but stores
  // nothing, and the next allow has to ask again.
  await allow(() => permissions.forgetGuest('bob'));
  await allow();
  const questions = asked.length;
  await permissions.ask({ ...question, guest }, new AbortController().signal);
  expect(asked).toHaveLength(questions);
});
