/*
 * Checks which commands the support chat queues for its widget, and that it stays off without a
 * workspace ID. The widget's script never replaces the queue here, so the queue keeps the full
 * order of calls for comparison. Each test imports a new copy of the module, because its settings
 * and counters live at module level.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  createScriptThatDefinesWindowSettings,
  WINDOW_SETTINGS_GLOBAL,
} from '../../../shared/window-settings';

const ON = { VOSTREL_SUPPORT_WIDGET_ENABLED: 'true', VOSTREL_APP_ENVIRONMENT: 'staging' };
const ada = { id: 'ada', primary_email: 'ada@example.org' };

async function load(env: Record<string, string>) {
  vi.resetModules();
  // Cuts the JSON out of the generated script: everything between the equals sign and the last
  // semicolon. The global has to be set before the import, since the settings are read while the
  // modules load.
  const [, settings = ''] = /= (.*);/.exec(createScriptThatDefinesWindowSettings(env)) ?? [];
  vi.stubGlobal(WINDOW_SETTINGS_GLOBAL, JSON.parse(settings));
  return import('./support-chat');
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
  // A leftover queue or script element would make the next test skip creating its own.
  delete window.Intercom;
  document.head.replaceChildren();
});

/** Returns the calls that are waiting until the support chat's script has loaded. */
const getQueuedCalls = () => (window.Intercom as unknown as { q: unknown[][] }).q;

it('if several components hide the support chat’s button, the button reappears only when the last of these components stops hiding the button', async () => {
  const chat = await load({ ...ON, VOSTREL_SUPPORT_WIDGET_ID: 'a/b' });
  const release = [chat.hideSupportLauncher(), chat.hideSupportLauncher()];
  chat.bootSupportChat(ada);
  chat.bootSupportChat(ada);
  expect([...document.scripts].map(({ src }) => src)).toEqual([
    'https://widget.intercom.io/widget/a%2Fb',
  ]);
  release[0]?.();
  // The second call of the same release function changes nothing: the count goes from 2 to 1,
  // stays at 1, and reaches 0 only with `release[1]`.
  release[0]?.();
  release[1]?.();
  chat.bootSupportChat({ ...ada, id: 'bob', display_name: 'Bob' });
  chat.showSupportChat();
  chat.shutdownSupportChat();
  // Queues nothing, because no user is booted after the shutdown.
  chat.showSupportChat();
  const settings = { app_id: 'a/b', email: ada.primary_email };
  expect(getQueuedCalls()).toEqual([
    ['boot', { ...settings, user_id: 'ada', name: ada.primary_email, hide_default_launcher: true }],
    ['update', { hide_default_launcher: true }],
    ['update', { hide_default_launcher: false }],
    ['shutdown'],
    ['boot', { ...settings, user_id: 'bob', name: 'Bob' }],
    ['show'],
    ['shutdown'],
  ]);
});

it.each([
  [{}, 0],
  [ON, 1],
])('the support chat stays off if the environment is %j', async (env, warnings) => {
  const chat = await load(env);
  expect(chat.isSupportChatEnabled()).toBe(false);
  chat.bootSupportChat(ada);
  // Booting twice shows that the warning about the missing ID appears only once.
  chat.bootSupportChat(ada);
  chat.showSupportChat();
  expect(console.warn).toHaveBeenCalledTimes(warnings);
  expect(window.Intercom).toBeUndefined();
});
