import { expect } from 'vitest';
import { eventually } from './eventually';
import type { Site } from './guest-fixture';
import { showChat } from './sidebar-steps';
import type { WorkingApplication } from './working-application';

/**
 * Opens a page in the side panel before an agent does. On a busy computer, starting the panel's browser may take longer
 * than the agent waits.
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
