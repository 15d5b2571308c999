/*
 * Tests how the permission mode and the model of a chat are changed, saved and restored after
 * failures. `openPage` renders both hooks on the same conversation state, against a simulated
 * service and a simulated running agent. Tests then compare three records: the requests sent to
 * the service, the modes passed to the agent (`live`), and the calls of `showError`. A second
 * `openPage(null)` shows what a new chat would start with, since the stored default outlives the
 * first page.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authChannels } from '../../../shared/channels/auth';
import { sidecarChannels } from '../../../shared/channels/backend';
import { UserPreferencesScope } from '../../account/preferences/user-preferences';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../../services/cloud/service-fixture';
import { AuthProvider } from '../../services/session/auth-provider';
import { createSessionSnapshot } from '../../services/session/session-fixture';
import {
  readStoredPermissionMode,
  storeProjectPermissionMode,
} from '../../services/stored-permission-mode';
import { useModelSelection } from './use-model-selection';
import { usePermissionMode } from './use-permission-mode';

const GPT = { provider: 'openai', model_id: 'gpt', effort: 'low' };
const CLAUDE = { provider: 'anthropic', model_id: 'claude' };
/**
 * The saved state that failed changes must return to: `full_access` and the model `GPT`.
 */
const CHAT = {
  id: 'c1',
  permission_mode: 'full_access',
  model_selection: GPT,
} as unknown as Conversation;
const PROVIDERS = {
  anthropic: true,
  openai: true,
  google: false as const,
  default_model_selection: GPT,
  model_catalog: [],
};

/** Renders the settings of a chat. The simulated service rejects the given requests, and accepts all others. */
function openPage(
  initial: Conversation | null,
  refuses: (request: SentRequest) => boolean = () => false,
) {
  // Echoes the body of an accepted request merged into the chat, as if the service had saved the
  // change. A refused request gets status 500 with a message that the tests expect to see in
  // `showError`.
  const service = stubCloudService((request) => {
    if (refuses(request)) return createServiceResponse({ detail: 'Not now.' }, 500);
    if (request.path.startsWith('/auth/me'))
      return { preferences: request.body ?? {}, is_persisted: true };
    return { ...CHAT, ...(request.body as object) };
  });
  service.bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
  // Collects the modes in the order in which the running agent receives them.
  const live: unknown[] = [];
  service.bridge.answer(sidecarChannels.updatePermissionMode, ({ permissionMode }) => {
    live.push(permissionMode);
    return { success: true as const };
  });
  const client = createAccountQueryClient('ada');
  const showError = vi.fn();
  const page = renderHook(
    ({ id, made }) => {
      // `initial` counts only for the first render, so rerendering with another `id` doesn't
      // replace the conversation. One that is created later comes in through `made`, and is used
      // as long as the state holds none.
      const [held, setConversation] = useState(initial);
      const conversation = held ?? made;
      const settings = {
        conversationId: id,
        conversation,
        setConversation: setConversation as never,
        showError,
        projectId: 'shop',
        availableProviders: PROVIDERS,
      };
      return { ...usePermissionMode(settings), ...useModelSelection(settings) };
    },
    {
      initialProps: { id: initial?.id ?? null, made: null as Conversation | null },
      wrapper: ({ children }) => (
        <AuthProvider>
          <UserPreferencesScope>
            <QueryClientProvider client={client}>{children}</QueryClientProvider>
          </UserPreferencesScope>
        </AuthProvider>
      ),
    },
  );
  return { ...service, page, live, showError, shown: () => page.result.current };
}

beforeEach(() => vi.spyOn(console, 'error').mockImplementation(() => {}));
// Permission modes are stored per project in `localStorage`, and would otherwise become the
// defaults of the next test.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  localStorage.clear();
});

it('changes the permissions of the running agent first, and the default for new chats last', async () => {
  const { shown, live, lines } = openPage(CHAT);
  // Kept without awaiting it, so that the state during saving can be checked: the new mode already
  // shows while `isPermissionModeSaving` is true.
  let change: Promise<unknown> | undefined;
  act(() => {
    change = shown().handlePermissionModeChange('ask_first');
  });
  expect(shown()).toMatchObject({ permissionMode: 'ask_first', isPermissionModeSaving: true });
  await act(() => change);
  expect(shown()).toMatchObject({ permissionMode: 'ask_first', isPermissionModeSaving: false });
  expect(live).toEqual(['ask_first']);
  expect(lines()).toContain('PATCH /chat/conversations/c1');

  const sent = lines().length;
  // Choosing the current mode again still tells the agent, but sends the service nothing: `live`
  // grows to two entries while the number of requests stays the same.
  await act(() => shown().handlePermissionModeChange('ask_first'));
  expect(live).toEqual(['ask_first', 'ask_first']);
  expect(lines()).toHaveLength(sent);
  expect(openPage(null).shown().permissionMode).toBe('ask_first');
});

it('remembers the permission mode of each project without changing that of other projects', async () => {
  storeProjectPermissionMode('shop', 'ask_first');
  expect(openPage(null).shown().permissionMode).toBe('ask_first');
  // Nothing is stored for `bakery`, so it reads the fallback.
  expect(readStoredPermissionMode('bakery')).toBe('full_access');
  const { shown } = openPage(null);
  await act(() => shown().handlePermissionModeChange('project_access'));
  expect(openPage(null).shown().permissionMode).toBe('project_access');
  expect(readStoredPermissionMode('bakery')).toBe('full_access');
});

it('restores the permissions of the running agent if the new ones can’t be saved', async () => {
  const { shown, live, showError } = openPage(CHAT, ({ method }) => method === 'PATCH');
  await act(() => shown().handlePermissionModeChange('project_access'));
  expect(shown().permissionMode).toBe('full_access');
  // The agent gets the new mode before the service is asked. Once the service refuses, the agent
  // has to be set back, hence the second entry.
  expect(live).toEqual(['project_access', 'full_access']);
  // The first call, with null, clears an older error when the change starts.
  expect(showError.mock.calls).toEqual([[null], ['Not now.']]);
  // The refused mode must not have become the default either.
  expect(openPage(null).shown().permissionMode).toBe('full_access');
});

it('saves nothing if the running agent rejects its new permissions', async () => {
  const { shown, bridge, lines, showError } = openPage(CHAT);
  // Replaces the answer that `openPage` registered, so the agent refuses before anything is saved.
  bridge.answer(sidecarChannels.updatePermissionMode, () => ({ success: false, error: 'Gone.' }));
  await act(() => shown().handlePermissionModeChange('ask_first'));
  expect(shown().permissionMode).toBe('full_access');
  expect(lines()).not.toContain('PATCH /chat/conversations/c1');
  expect(showError).toHaveBeenLastCalledWith('Gone.');
});

it('makes a newly chosen model the default for new chats once the model is saved in the chat', async () => {
  const { shown, sent } = openPage(CHAT);
  // A copy with equal contents. Models have to be compared by their fields, or this would send a
  // needless request.
  await act(() => shown().handleModelChange({ ...GPT }));
  expect(sent.some(({ method }) => method === 'PATCH')).toBe(false);
  await act(() => shown().handleModelChange(CLAUDE));
  expect(shown().modelSelection).toEqual(CLAUDE);
  // The default may still be on its way when `handleModelChange` resolves, so the test waits. The
  // order matters: first the chat, then the default.
  await waitFor(() =>
    expect(sent.filter(({ method }) => method !== 'GET').map(({ body }) => body)).toEqual([
      { model_selection: CLAUDE },
      { default_model_selection: CLAUDE },
    ]),
  );
});

it('saves only the last of several models that are chosen while another one is being saved', async () => {
  const more = { ...CLAUDE, effort: 'high' };
  let refuses = false;
  const { shown, sent } = openPage(CHAT, ({ method }) => method === 'PATCH' && refuses);
  const patches = () => sent.filter(({ method }) => method === 'PATCH');
  const choose = (model: typeof GPT | typeof CLAUDE) => shown().handleModelChange(model);
  const chosen = () =>
    act(async () => {
      const before = patches().length;
      const first = choose(CLAUDE);
      // Waits until the first request is on its way, so that the next two choices arrive while it
      // is being saved.
      await vi.waitFor(() => expect(patches().length).toBeGreaterThan(before));
      return Promise.all([first, choose(GPT), choose(more)]);
    });
  // `GPT` is replaced by `more` before its turn comes, so it resolves to false and is never sent.
  // Three choices lead to two requests.
  expect(await chosen()).toEqual([true, false, true]);
  expect(shown().modelSelection).toEqual(more);
  expect(patches().map(({ body }) => body)).toEqual([
    { model_selection: CLAUDE },
    { model_selection: more },
  ]);
  // Now the first and the last choice are refused and the middle one is replaced again. The model
  // saved in the first round remains.
  refuses = true;
  expect(await chosen()).toEqual([false, false, false]);
  expect(shown().modelSelection).toEqual(more);
});

it('restores the previous model and says so if the service can’t be reached', async () => {
  const { shown, showError } = openPage(CHAT, ({ method }) => {
    // Throws instead of answering with status 500, as `fetch` does when there is no connection.
    // There is no message from the service to show in this case.
    if (method === 'PATCH') throw new TypeError('Failed to fetch');
    return false;
  });
  await act(() => shown().handleModelChange(CLAUDE));
  expect(showError).toHaveBeenLastCalledWith(expect.stringMatching(/previous value was restored/));
  expect(shown().modelSelection).toEqual(GPT);
});

it('shows an error if the model can’t be saved as the default for new chats', async () => {
  // The chat itself is saved with PATCH and the default with PUT. Refusing only PUT lets the model
  // stay selected in the chat while its default fails.
  const { shown, showError } = openPage(CHAT, ({ method }) => method === 'PUT');
  await act(() => shown().handleModelChange(CLAUDE));
  await waitFor(() =>
    expect(showError).toHaveBeenLastCalledWith(
      expect.stringContaining('Model selected, but saving it as your default failed: '),
    ),
  );
  expect(shown().modelSelection).toEqual(CLAUDE);
});

it('shows no errors of a chat that the user has left', async () => {
  const { shown, page, showError } = openPage(CHAT, ({ method }) => method === 'PATCH');
  await act(async () => {
    const change = shown().handleModelChange(CLAUDE);
    // Switches chats while the request is still open. Its refusal then arrives too late to be
    // shown, so `showError` keeps only the initial call with null.
    page.rerender({ id: 'c2', made: null });
    await change;
  });
  expect(showError.mock.calls).toEqual([[null]]);
  expect(shown().modelSelection).toEqual(GPT);
});

it('applies a permission mode that was chosen while the conversation was being created', async () => {
  const { shown, page, live, sent } = openPage(null);
  await act(() => shown().handlePermissionModeChange('ask_first'));
  // Without a conversation there is no running agent to tell yet.
  expect(live).toEqual([]);
  // The created conversation arrives with `full_access`, but the earlier choice wins: it is passed
  // to the agent and saved in the conversation exactly once.
  await act(async () => page.rerender({ id: null, made: CHAT }));
  await waitFor(() => expect(live).toEqual(['ask_first']));
  const changes = sent.filter(({ method }) => method === 'PATCH').map(({ body }) => body);
  expect(changes).toEqual([{ permission_mode: 'ask_first' }]);
});
