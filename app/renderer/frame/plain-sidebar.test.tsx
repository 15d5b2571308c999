/*
 * Renders the whole sidebar with a stubbed cloud service that lists one untitled chat. The row
 * must first show the remembered prompt, and then the title that the user's realtime channel
 * tells.
 */
import type { UseQueryResult } from '@tanstack/react-query';
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { rememberPromptPreview } from '../conversation/prompt-preview';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import type { Project } from '../services/cloud/projects/project';
import { stubService } from '../services/cloud/service-fixture';
import { userRealtimeChannel } from '../services/realtime/user-realtime-channel';
import { AuthProvider } from '../services/session/auth-provider';
import { PlainSidebar } from './plain-sidebar';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it('calls a chat after its first prompt, which is forgotten once there is a title', async () => {
  // The list only renders rows that are in view, and a test DOM that does no layout has no height
  // to offer.
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600);
  stubService(({ path }) =>
    path.startsWith('/chat/conversations')
      ? { conversations: [{ id: 'c1', title: null, project_id: null }], total: 1 }
      : {},
  );
  // Stored before rendering, so that the row finds it when the chat arrives without a title.
  rememberPromptPreview('c1', 'Mend the totals\nof March');
  render(
    <AuthProvider>
      <AccountQueryClientProvider accountId={null}>
        <PlainSidebar
          projectsQuery={{ data: [] as Project[] } as UseQueryResult<Project[]>}
          refreshKey={0}
          activeProjectId={undefined}
          activeConversationId={null}
          isActiveConversationBusy={false}
          onOpenProject={() => {}}
          onSelectConversation={() => {}}
          prefetchConversation={null}
        />
      </AccountQueryClientProvider>
    </AuthProvider>,
  );
  // The lookahead rejects "Mend the totals of", so only the first line of the prompt may be used.
  expect(await screen.findByRole('button', { name: /^Mend the totals(?! of)/ })).toBeTruthy();

  await act(async () => {
    userRealtimeChannel.emit('conversationUpdated', { conversationId: 'c1', title: 'Totals' });
  });
  expect(await screen.findByRole('button', { name: /^Totals/ })).toBeTruthy();
  // The title has replaced the prompt, so nothing of it may stay behind in the session storage.
  expect(sessionStorage).toHaveLength(0);
});
