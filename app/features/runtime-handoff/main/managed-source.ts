/*
 * Opens a checkout as a workspace whose host is built from a freshly read credential, then
 * connects that folder to its repository through the managed connection. The order matters: the
 * host needs the credential, and the connecting step needs the workspace. The workspace is
 * returned only once the folder is connected, so a failure in any step rejects the whole call.
 */
import type { HandoffAccount } from './handoff-account';
import type { RuntimeHandoffIpcOptions } from './handoff-options';
import { readForgeCredential } from './source/forge-credential';
import { connectHandoffFolderToVostrelGit } from './source/managed-repository';
import { createVostrelGitSourceHost } from './source/source-host';
import { type HandoffWorkspace, openHandoffWorkspace } from './source/workspace';
import { statePath } from './source-state';

interface VostrelGitWorkspaceRequest {
  conversationId: string;
  projectPath: string;
  projectId: unknown;
  scope: 'read' | 'write';
  account: HandoffAccount;
  getAccessToken: () => Promise<string>;
}

/** Connects a checkout to its repository on Vostrel Git, the cloud service's git host, with new credentials. */
export async function openVostrelGitWorkspace(
  options: RuntimeHandoffIpcOptions,
  {
    conversationId,
    projectPath,
    projectId,
    scope,
    account,
    getAccessToken,
  }: VostrelGitWorkspaceRequest,
): Promise<HandoffWorkspace> {
  const { apiBaseUrl, gitStateDirectory, readCustody } = options;
  const credential = await readForgeCredential(
    { apiBaseUrl, readCustody, getAccessToken },
    projectId,
    scope,
  );
  const workspace = openHandoffWorkspace(projectPath, createVostrelGitSourceHost(credential));
  // Never returns false: `assertSame` throws if another account has signed in.
  const isCurrent = () => {
    account.assertSame();
    return true;
  };
  // Account `u1` and conversation `c9` give `u1:c9`, so one conversation has a separate key under
  // each account. The record that a move to the cloud writes is found by the conversation ID
  // alone.
  const chatKey = `${account.id}:${conversationId}`;
  await connectHandoffFolderToVostrelGit(workspace, {
    connection: await options.getManagedConnection(String(projectId), projectPath, isCurrent),
    legacyRepositoryPath: `${statePath(gitStateDirectory, apiBaseUrl, chatKey)}.forge.git`,
  });
  return workspace;
}
