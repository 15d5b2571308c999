/*
 * Checks the recording options against the rendered application instead of a list of class names.
 * It takes the block selector that the analytics module passes to the mocked library, then renders
 * the shell with a dialog and looks for each text inside a blocked element.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import {
  createScriptThatDefinesWindowSettings,
  WINDOW_SETTINGS_GLOBAL,
} from '../../../shared/window-settings';
import { AppShellLayout } from '../../frame/layout/app-shell-layout';
import { AppModal } from '../../kit';
import { PlatformProvider } from '../platform/platform-provider';

const posthog = { init: vi.fn(), register: vi.fn() };
vi.mock('posthog-js/dist/module.full.no-external', () => ({ posthog }));

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('session recordings leave out the sidebar, the tabs and the dialogs', async () => {
  const script = createScriptThatDefinesWindowSettings({
    VOSTREL_ANALYTICS_ENABLED: 'true',
    VOSTREL_APP_ENVIRONMENT: 'production',
    VOSTREL_ANALYTICS_HOST: 'https://stats.example',
    VOSTREL_ANALYTICS_KEY: 'key',
  });
  vi.stubGlobal(WINDOW_SETTINGS_GLOBAL, JSON.parse(/= (.*);/.exec(script)?.[1] ?? ''));
  // Makes the import below evaluate the module again, after the settings have been stubbed.
  vi.resetModules();
  (await import('./analytics')).initAnalytics();
  await vi.waitFor(() => expect(posthog.init).toHaveBeenCalled());
  const { blockSelector } = posthog.init.mock.calls[0]?.[1].session_recording ?? {};

  render(
    <PlatformProvider>
      <AppShellLayout sidebarHeader={() => null} sidebar="A chat" topBar={() => <i>A tab</i>}>
        <AppModal open>A secret value</AppModal>
      </AppShellLayout>
    </PlatformProvider>,
  );
  for (const text of ['A chat', 'A tab', 'A secret value']) {
    // `closest` tests the element and then its ancestors, so a text counts as blocked if any
    // container around it matches one of the selectors.
    expect(screen.getByText(text).closest(blockSelector)).not.toBeNull();
  }
});
