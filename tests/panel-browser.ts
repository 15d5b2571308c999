import { expect } from 'vitest';
import { eventually } from './eventually';
import type { Site } from './guest-fixture';
import { showChat } from './sidebar-steps';
import type { WorkingApplication } from './working-application';

/**
 * Opens a page beside a chat of its own, as a user would. On a busy computer the panel's browser takes longer
 * to start than an agent waits for its page; once it runs, the pages of all chats of the project are soon there.
 */
export async function startPanelBrowser(
  working: WorkingApplication,
  site: Site,
  path: string,
): Promise<void> {
  const conversationId = await working.newChat();
  await showChat(working.page, conversationId);
  const { workspaceId } = await working.call('browserWorkspace.resolveForConversation', {
    conversationId,
    projectPath: working.project,
  });
  await working.call('browserWorkspace.createTab', { workspaceId, url: site.origin + path });
  await eventually(() => expect(site.requests).toContain(`GET ${path}`));
}
