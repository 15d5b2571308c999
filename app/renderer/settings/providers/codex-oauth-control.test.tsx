/*
 * Renders the ChatGPT sign-in control in strict mode against a stubbed main-process bridge, with a
 * reconnect request present from the start. The connect request stays pending, so the change to
 * the connected state can only come from a new status read, which the emitted ready event
 * triggers.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { StrictMode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { backendChannels } from '../../../shared/channels/backend';
import { credentialChannels } from '../../../shared/channels/credentials';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { CodexOAuthControl } from './codex-oauth-control';
import { NO_CHATGPT_ACCOUNT } from './sign-in-row-views';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('starts a requested ChatGPT sign-in only once, and detects when it is complete', async () => {
  const bridge = stubMainProcessBridge();
  let status = NO_CHATGPT_ACCOUNT;
  const connect = vi.fn(() => new Promise<typeof status>(() => {}));
  bridge.answer(credentialChannels.codexOAuth.status, () => status);
  bridge.answer(credentialChannels.codexOAuth.connect, connect);
  const onHandled = vi.fn();
  const onCredentialStateChanged = vi.fn(async () => {});
  render(
    <StrictMode>
      <CodexOAuthControl
        isOffered
        onCredentialStateChanged={onCredentialStateChanged}
        reconnectRequest={{ id: 1, onHandled }}
      />
    </StrictMode>,
  );
  await screen.findByRole('button', { name: 'Cancel' });
  // Strict mode runs effects twice on mount in development. Without the remembered request id,
  // both counts would be 2.
  expect([connect, onHandled].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);

  // The status handler reads this variable at each call, so the next read sees the connected
  // account.
  status = { ...NO_CHATGPT_ACCOUNT, connected: true, planType: 'plus' };
  act(() => bridge.emit(backendChannels.onReady));
  await screen.findByRole('button', { name: 'Disconnect' });
  expect(onCredentialStateChanged).toHaveBeenCalledOnce();
});
