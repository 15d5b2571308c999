/*
 * Renders the whole chat page against a stubbed service and checks two behaviors that span several
 * hooks: a prompt sent before the models are known, and the dismissal of a loading error. Both
 * tests answer the session request through the bridge first, because the page draws nothing
 * without a user.
 */
import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../shared/channels/auth';
import { UserPreferencesScope } from '../account/preferences/user-preferences';
import type { ChatPageProps } from '../regions';
import { createAccountQueryClient } from '../services/cloud/account-query-client';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import { reply, stubService } from '../services/cloud/service-fixture';
import { AuthProvider } from '../services/session/auth-provider';
import { snapshotOf } from '../services/session/session-fixture';
import { createSnapshotStore } from '../services/snapshot-store';
import { ChatPage } from './chat-page';

let client: QueryClient;
beforeEach(() => {
  // A new client for each test keeps cached responses of one test out of the next.
  client = createAccountQueryClient('ada');
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Builds the same element tree on each call, so that `rerender` updates the mounted page instead
 * of replacing it. The cast permits leaving out props that these tests don't need.
 */
const drawn = (props: Partial<ChatPageProps>) => (
  <AuthProvider>
    <QueryClientProvider client={client}>
      <UserPreferencesScope>
        <ChatPage
          {...({
            chatSessionKey: 'page',
            activeProject: null,
            availableProviders: {},
            latestUserTurnChannel: createSnapshotStore(null),
            findViewportChannel: createSnapshotStore(null),
            onBusyChange: () => {},
            onConversationUpdated: () => {},
            ...props,
          } as ChatPageProps)}
        />
      </UserPreferencesScope>
    </QueryClientProvider>
  </AuthProvider>
);

it('keeps a prompt that comes early for the model that it is meant for', async () => {
  const { bridge, sent } = stubService(() => ({ preferences: {}, is_persisted: false }));
  bridge.answer(authChannels.bootstrapSession, () => snapshotOf());
  const model = { provider: 'openrouter', model_id: 'own' } as const;
  // Searches at the time of the call, because `sent` grows while the page works. It returns
  // undefined until a request to create a conversation has been made.
  const made = () => sent.find(({ path }) => path === '/chat/conversations')?.body;

  const page = render(drawn({ conversationId: null, providersLoaded: false }));
  await userEvent.type(await screen.findByRole('textbox'), 'Hello{Enter}');
  // Waits until the prompt is visible, so that the next check happens after sending has begun and
  // not before the key press took effect.
  await screen.findByText('Hello');
  expect(made()).toBeUndefined();

  const entry = { model_selection: model, model_id: 'own', label: 'Own', provider: 'openrouter' };
  const availableProviders: ProviderAvailability = {
    anthropic: false,
    openai: false,
    openrouter: true,
    google: false,
    default_model_selection: model,
    model_catalog: [entry],
  };
  // The stored preferences are empty, so the model has to come from `default_model_selection` of
  // the providers that arrive here.
  page.rerender(drawn({ conversationId: null, providersLoaded: true, availableProviders }));
  await waitFor(() => expect(made()).toMatchObject({ model_selection: model }));
});

it('lets go of the word that a chat could not be loaded', async () => {
  // Fails just the projection requests. The conversation itself still loads, so the error shown
  // belongs to reading its state.
  const { bridge } = stubService(({ path }) =>
    path.includes('/projection')
      ? reply({ detail: 'Out of order' }, 500)
      : { id: 'c1', title: null, project_id: null, status: 'active' },
  );
  bridge.answer(authChannels.bootstrapSession, () => snapshotOf());
  render(drawn({ conversationId: 'c1' }));
  await screen.findByText('Out of order');
  await userEvent.click(screen.getByRole('button', { name: /dismiss/i }));
  await waitFor(() => expect(screen.queryByText('Out of order')).toBeNull());
});
