import { expect, it } from 'vitest';
import type { EventStream, RuntimeEventRecord } from '../event-stream';
import { type PermissionQuestion, PermissionRequests } from './permission-requests';

it('allows a guest nothing for good by a press that comes just after he has left', async () => {
  const asked: RuntimeEventRecord[] = [];
  const events = { emit: (event: RuntimeEventRecord) => void asked.push(event) };
  const permissions = new PermissionRequests(events as EventStream);
  const question: PermissionQuestion = {
    ...{ conversationId: 'chat', projectPath: '/shop', toolName: 'run', toolInput: {} },
    ...{
      description: 'Run',
      target: '',
      command: 'ls',
      reach: 'anywhere',
      subject: 'ls',
      reason: '',
    },
    guest: { id: 'bob', hadLeft: false, findName: async () => 'Bob' },
  };
  const allow = async (leave = () => {}) => {
    const answer = permissions.ask(question, new AbortController().signal);
    await expect.poll(() => asked.at(-1)?.type).toBe('sidecar.permission_request');
    leave();
    permissions.respond(String(asked.at(-1)?.requestId), true, '', 'allow_project');
    expect(await answer).toEqual({ allowed: true });
  };
  await allow(() => permissions.forgetGuest('bob'));
  await allow();
  const questions = asked.length;
  await permissions.ask(question, new AbortController().signal);
  expect(asked).toHaveLength(questions);
});
