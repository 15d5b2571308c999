import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../bridge/fake-bridge';
import { authChannels } from '../../shared/channels/auth';
import { backendChannels } from '../../shared/channels/backend';
import { sessionChannels } from '../../shared/channels/session';
import { UserPreferencesScope } from '../account/preferences/user-preferences';
import type { ChatPageProps } from '../chat/chat-page-props';
import { ThemeRoot } from '../kit';
import type { ChatReach } from '../regions';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { reply, stubService } from '../services/cloud/service-fixture';
import { PlatformProvider } from '../services/platform/platform-provider';
import { AuthProvider } from '../services/session/auth-provider';
import { snapshotOf } from '../services/session/session-fixture';
import type { AppSidebarProps } from '../sidebar/app-sidebar-props';
import { App } from './app';

const PROJECT = { id: 'p1', name: 'Shop', access_role: 'owner' } as never;
const drawn = vi.hoisted(() => ({ sidebar: 0, chat: 0 }));

vi.mock('../sidebar/app-sidebar', () => ({
  AppSidebar({ onOpenSearch, onShareProject }: AppSidebarProps) {
    drawn.sidebar++;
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
let tellReach: ChatPageProps['chatReachChannel']['publish'];
vi.mock('../chat/chat-page', () => ({
  ChatPage({ chatReachChannel }: ChatPageProps) {
    tellReach = chatReachChannel.publish;
    drawn.chat++;
    return <p>The chat</p>;
  },
}));

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/** How often sidebar and chat are drawn for it. */
async function drawnFor(change: () => void) {
  // What has come meanwhile is drawn first.
  await act(async () => {});
  const before = { ...drawn };
  act(change);
  return { sidebar: drawn.sidebar - before.sidebar, chat: drawn.chat - before.chat };
}

const drawnForClick = (name: string | RegExp) =>
  drawnFor(() => void fireEvent.click(screen.getByRole('button', { name })));

it('draws neither sidebar nor chat anew for what opens over or beside them', async () => {
  window.history.replaceState(null, '', '/chat/c1');
  vi.stubGlobal('CSS', { escape: (text: string) => text });
  Element.prototype.scrollTo = () => {};
  Element.prototype.checkVisibility = () => true;
  const { bridge } = stubService(({ path }) => {
    if (path === '/auth/me/preferences') return { preferences: {}, is_persisted: false };
    if (path.startsWith('/chat/conversations/c1')) {
      return { id: 'c1', title: 'Totals', project_id: null, status: 'active' };
    }
    return reply({}, 404);
  });
  bridge.answer(authChannels.bootstrapSession, () => snapshotOf());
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
  await screen.findByText('The chat');

  const nothing = { sidebar: 0, chat: 0 };
  const toggleSidebar = () => void fireEvent.keyDown(document, { key: 'b', ctrlKey: true });
  expect(await drawnFor(toggleSidebar)).toEqual(nothing);
  expect(screen.queryByLabelText('Sidebar')?.hasAttribute('inert')).toBe(true);
  expect(await drawnFor(toggleSidebar)).toEqual(nothing);
  expect(await drawnForClick('Search')).toEqual(nothing);
  screen.getByRole('textbox', { name: 'Search projects and chats' });
  expect(await drawnForClick('Close search')).toEqual(nothing);
  expect(await drawnForClick(/^Project invitations/)).toEqual(nothing);
  screen.getByRole('heading', { name: 'Notifications' });
  expect(await drawnForClick('Share Shop')).toEqual(nothing);
  await screen.findByRole('dialog');

  // Each chat that is opened tells it anew.
  const reach = { pageMarking: {} } as ChatReach;
  expect(await drawnFor(() => tellReach(reach))).toEqual(nothing);
});
