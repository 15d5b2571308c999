import { expect } from 'vitest';
import { eventually } from './eventually';
import type { Site } from './guest-fixture';
import { showChat } from './sidebar-steps';
import type { WorkingApplication } from './working-application';

/**
 * Opens a page next to a new chat, which starts the side panel's browser. On a busy computer, the start may take longer
 * than an agent waits for its page. Later pages in the project open quickly.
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
