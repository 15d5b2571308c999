import type { RuntimeHandoffIpcOptions } from './handoff-options';
import type { MoveAccount } from './move-account';
import { readForgeCredential } from './source/forge-credential';
import { prepareManagedRepository } from './source/managed-repository';
import { vostrelGitHost } from './source/source-host';
import { type HandoffWorkspace, openWorkspace } from './source/workspace';
import { statePath } from './source-state';

interface ManagedSourceRequest {
  conversationId: string;
  projectPath: string;
  projectId: unknown;
  scope: 'read' | 'write';
  account: MoveAccount;
  getAccessToken: () => Promise<string>;
}

/** Opens a checkout for transfers by Vostrel Git, with new credentials. */
export async function openManagedSource(
  options: RuntimeHandoffIpcOptions,
  { conversationId, projectPath, projectId, scope, account, getAccessToken }: ManagedSourceRequest,
): Promise<HandoffWorkspace> {
  const { apiBaseUrl, gitStateDirectory, readCustody } = options;
  const credential = await readForgeCredential(
    { apiBaseUrl, readCustody, getAccessToken },
    projectId,
    scope,
  );
  const workspace = openWorkspace(projectPath, vostrelGitHost(credential));
  const isCurrent = () => {
    account.assertSame();
    return true;
  };
  const key = `${account.id}:${conversationId}`;
  await prepareManagedRepository(workspace, {
    connection: await options.getManagedConnection(String(projectId), projectPath, isCurrent),
    legacyStore: `${statePath(gitStateDirectory, apiBaseUrl, key)}.forge.git`,
  });
  return workspace;
}
