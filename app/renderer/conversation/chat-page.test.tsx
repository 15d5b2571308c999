import { QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../shared/channels/auth';
import type { ChatPageProps } from '../regions';
import { createAccountQueryClient } from '../services/cloud/account-query-client';
import { reply, stubService } from '../services/cloud/service-fixture';
import { AuthProvider } from '../services/session/auth-provider';
import { snapshotOf } from '../services/session/session-fixture';
import { createSnapshotStore } from '../services/snapshot-store';
import { ChatPage } from './chat-page';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('lets go of the word that a chat could not be loaded', async () => {
  const { bridge } = stubService(({ path }) =>
    path.includes('/projection')
      ? reply({ detail: 'Out of order' }, 500)
      : { id: 'c1', title: null, project_id: null, status: 'active' },
  );
  bridge.answer(authChannels.bootstrapSession, () => snapshotOf());
  const props = {
    chatSessionKey: 'page',
    conversationId: 'c1',
    activeProject: null,
    availableProviders: {},
    latestUserTurnChannel: createSnapshotStore(null),
    findViewportChannel: createSnapshotStore(null),
    onBusyChange: () => {},
    onConversationUpdated: () => {},
  } as unknown as ChatPageProps;
  render(
    <AuthProvider>
      <QueryClientProvider client={createAccountQueryClient('ada')}>
        <ChatPage {...props} />
      </QueryClientProvider>
    </AuthProvider>,
  );
  await screen.findByText('Out of order');
  await userEvent.click(screen.getByRole('button', { name: /dismiss/i }));
  await waitFor(() => expect(screen.queryByText('Out of order')).toBeNull());
});
