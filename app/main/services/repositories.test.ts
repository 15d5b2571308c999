/*
 * Checks which repository calls fail when a conversation has no folder, with just the services
 * that these calls reach.
 */
import { expect, it } from 'vitest';
import { agentRepositories } from './repositories';

type Create = typeof agentRepositories.create;

it("an agent can't run GitHub CLI commands in a chat that has no checkout", async () => {
  const shell = { application: { applicationFolder: '/application' } };
  // Nearly all services can be absent because `create` reads them in functions that run later.
  const { tools } = agentRepositories.create(
    { shell, isPackagedApp: false } as Parameters<Create>[0],
    { hostOperations: { folderOf: async () => null } } as unknown as Parameters<Create>[1],
  );
  const call = (payload: object, conversationId?: string) => {
    const repository = { payload, conversationId: '' };
    return tools.execute(
      { toolCallId: 'call', params: { $case: 'repository', repository } },
      { requestId: 'request', conversationId, signal: AbortSignal.timeout(5000) },
    );
  };
  const line = { args: { provider: 'github', argv: ['pr', 'list'] } };
  // Fails before the folder is looked up.
  await expect(call(line)).rejects.toThrow('conversation is unavailable');
  await expect(call(line, 'chat')).rejects.toThrow('checkout is unavailable');
  // A release skips the folder lookup, so it succeeds although `folderOf` would return null.
  expect(await call({ git_release: true }, 'chat')).toMatchObject({
    outcome: { repository: { success: true } },
  });
});
