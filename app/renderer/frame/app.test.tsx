/*
 * Renders the app with a simulated backend and counts how often the sidebar and the chat page
 * render. Both are replaced by small components that increase a counter, and the sidebar's buttons
 * call the callbacks that the app passes in. The test toggles the sidebar, opens overlays and
 * publishes new chat actions, and expects both counters to stay the same.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../bridge/fake-bridge';
import { authChannels } from '../../shared/channels/auth';
import { backendChannels } from '../../shared/channels/backend';
import { sessionChannels } from '../../shared/channels/session';
import { UserPreferencesScope } from '../account/preferences/user-preferences';
import type { ChatPageProps } from '../chat/chat-page-props';
import { ThemeRoot } from '../kit';
import type { ChatActions } from '../screen-interfaces';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { createServiceResponse, stubCloudService } from '../services/cloud/service-fixture';
import { PlatformProvider } from '../services/platform/platform-provider';
import { AuthProvider } from '../services/session/auth-provider';
import { createSessionSnapshot } from '../services/session/session-fixture';
import type { AppSidebarProps } from '../sidebar/app-sidebar-props';
import { App } from './app';

const PROJECT = { id: 'p1', name: 'Shop', access_role: 'owner' } as never;
/**
 * Hoisted, because Vitest moves the `vi.mock` calls above the imports, and their factories use
 * this object.
 */
const renders = vi.hoisted(() => ({ sidebar: 0, chat: 0 }));

vi.mock('../sidebar/app-sidebar', () => ({
  AppSidebar({ onOpenSearch, onShareProject }: AppSidebarProps) {
    renders.sidebar++;
    return (
      <>
        <button type="button" onClick={onOpenSearch}>
          Search
        </button>
        <button type="button" onClick={() => onShareProject(PROJECT)}>
          Share Shop
        </button>
      </>
    );
  },
}));
/**
 * Set when the chat page renders, so that the test can publish chat actions from outside the
 * component.
 */
let publishReach: ChatPageProps['chatActionsStore']['publish'];
vi.mock('../chat/chat-page', () => ({
  ChatPage({ chatActionsStore }: ChatPageProps) {
    publishReach = chatActionsStore.publish;
    renders.chat++;
    return <p>The chat</p>;
  },
}));

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/** Returns how often the sidebar and the chat are rendered because of a change. */
async function countRendersFor(change: () => void) {
  // Finishes pending updates first, so that only the renders caused by `change` are counted.
  await act(async () => {});
  // A copy, because the components keep changing `renders` itself.
  const before = { ...renders };
  act(change);
  return { sidebar: renders.sidebar - before.sidebar, chat: renders.chat - before.chat };
}

/**
 * A string must match the whole name, so 'Search' doesn't find the button 'Close search'.
 */
const countRendersForClick = (name: string | RegExp) =>
  countRendersFor(() => void fireEvent.click(screen.getByRole('button', { name })));

it("doesn't render the sidebar and the chat again when the sidebar or an overlay is toggled", async () => {
  // Must come before rendering, so that the app starts with chat c1 in its URL.
  window.history.replaceState(null, '', '/chat/c1');
  vi.stubGlobal('CSS', { escape: (text: string) => text });
  Element.prototype.scrollTo = () => {};
  Element.prototype.checkVisibility = () => true;
  const { bridge } = stubCloudService(({ path }) => {
    if (path === '/auth/me/preferences') return { preferences: {}, is_persisted: false };
    if (path.startsWith('/chat/conversations/c1')) {
      return { id: 'c1', title: 'Totals', project_id: null, status: 'active' };
    }
    // Requests that this test doesn't need get a 404.
    return createServiceResponse({}, 404);
  });
  bridge.answer(authChannels.bootstrapSession, () => createSessionSnapshot());
  bridge.answer(sessionChannels.getId, () => ({ success: true as const, sessionId: 'runtime' }));
  bridge.answer(backendChannels.getStatus, () => READY_BACKEND);
  render(
    <ThemeRoot>
      <AuthProvider>
        <AccountQueryClientProvider accountId="ada">
          <UserPreferencesScope>
            <PlatformProvider>
              <App />
            </PlatformProvider>
          </UserPreferencesScope>
        </AccountQueryClientProvider>
      </AuthProvider>
    </ThemeRoot>,
  );
  // Waits for the chat page, because `publishReach` is set by its first render.
  await screen.findByText('The chat');

  const nothing = { sidebar: 0, chat: 0 };
  const toggleSidebar = () => void fireEvent.keyDown(document, { key: 'b', ctrlKey: true });
  expect(await countRendersFor(toggleSidebar)).toEqual(nothing);
  // Shows that the shortcut really hid the sidebar. Without checks like this one, zero renders
  // could also mean that nothing happened.
  expect(screen.queryByLabelText('Sidebar')?.hasAttribute('inert')).toBe(true);
  // Brings the sidebar back, since the next clicks use its buttons.
  expect(await countRendersFor(toggleSidebar)).toEqual(nothing);
  expect(await countRendersForClick('Search')).toEqual(nothing);
  screen.getByRole('textbox', { name: 'Search projects and chats' });
  expect(await countRendersForClick('Close search')).toEqual(nothing);
  expect(await countRendersForClick(/^Project invitations/)).toEqual(nothing);
  screen.getByRole('heading', { name: 'Notifications' });
  expect(await countRendersForClick('Share Shop')).toEqual(nothing);
  await screen.findByRole('dialog');

  // A new object, so that the store receives a real change. Neither the sidebar nor the chat may
  // render because of it.
  const newActions = { pageMarking: {} } as ChatActions;
  expect(await countRendersFor(() => publishReach(newActions))).toEqual(nothing);
});
